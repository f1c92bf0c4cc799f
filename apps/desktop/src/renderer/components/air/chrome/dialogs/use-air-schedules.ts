/*
 * Publishes the cron expressions of the open canvas's frames while the calling component is
 * mounted, and reads them again whenever the automations change. It also listens to canvas edits,
 * so that schedules follow frames that are removed or brought back.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { useSetAtom } from 'jotai';
import { useEffect } from 'react';
import { airSchedulesAtom } from '../../../../atoms/air.ts';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { failWith } from '../../../ui/show-failure.ts';
import { useAirActions } from '../../air-context.ts';
import { followFrames, readCrons } from './frame-schedules.ts';

/** Keeps the frames of the open canvas told of their schedules. */
export function useAirSchedules(): void {
  const { workspaceId, canvasId, onEdit } = useAirActions();
  const publish = useSetAtom(airSchedulesAtom);
  useEffect(() => {
    if (!canvasId || !desktopApi().isChannelAvailable(RPC_CHANNELS.automations.GET)) return undefined;
    const place = { workspaceId, canvasId };
    const stopFollowing = onEdit(followFrames(place, failWith(i18n.t('air.schedule.failed'))));
    // Number of the latest load. If the first load answers after a second has begun, its own
    // number is 1 while this is 2, and its outdated result is dropped.
    let turn = 0;
    const load = async () => {
      const own = ++turn;
      // A damaged file is told of when the user saves a schedule into it.
      const crons = await readCrons(place).catch(() => ({}));
      if (own === turn) publish({ crons });
    };
    void load();
    const stopListening = desktopApi().onAutomationsChanged(() => void load());
    return () => {
      // Outdates a load still under way, which could otherwise publish after the null below.
      turn++;
      stopListening();
      stopFollowing();
      publish(null);
    };
  }, [workspaceId, canvasId, onEdit, publish]);
}
