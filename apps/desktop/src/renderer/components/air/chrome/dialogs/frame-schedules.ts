import type { AirCanvas } from '@velto/shared/air/spec';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { FrameSchedule } from '@velto/shared/protocol/contract/canvas';
import { useSetAtom } from 'jotai';
import { useEffect } from 'react';
import { airSchedulesAtom } from '../../../../atoms/air.ts';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { failWith } from '../../../ui/show-failure.ts';
import { useAirActions } from '../../air-context.ts';

const EVENT = 'SchedulerTick';

interface Matcher {
  cron?: string;
  enabled?: boolean;
  actions?: { type?: string; canvas?: string; group?: string }[];
}

interface CanvasPlace {
  workspaceId: string;
  canvasId: string;
}

/** A frame's schedule is an ordinary automation, which the user may also have written by hand. */
async function readCrons({ workspaceId, canvasId }: CanvasPlace): Promise<Record<string, string>> {
  const file = (await desktopApi().getAutomations(workspaceId)) as { automations?: Record<string, Matcher[]> } | null;
  const running = (file?.automations?.[EVENT] ?? []).filter(({ enabled }) => enabled !== false);
  return Object.fromEntries(
    running.flatMap(({ cron = '', actions = [] }) =>
      actions.flatMap(({ type, canvas, group }) => (type === 'air' && canvas === canvasId ? [[group, cron]] : [])),
    ),
  );
}

const frameIdsOf = ({ frames = [] }: AirCanvas) => new Set(frames.map(({ id }) => id));

/** A schedule goes with its frame, since it would fail unseen at every tick, and comes back when that is undone. */
function followFrames(place: CanvasPlace, onFailure: (failure: unknown) => void) {
  const { workspaceId, canvasId } = place;
  const removed = new Map<string, FrameSchedule[]>();
  const remove = async (frameId: string) =>
    void removed.set(frameId, await desktopApi().setAirFrameSchedules(workspaceId, canvasId, frameId, []));
  const restore = async (frameId: string) => {
    const schedules = removed.get(frameId) ?? [];
    removed.delete(frameId);
    if (schedules.length > 0) await desktopApi().setAirFrameSchedules(workspaceId, canvasId, frameId, schedules);
  };
  // One after the other: an undo can come while the removal is still on its way.
  let work = Promise.resolve();
  const queue = (step: () => Promise<void>) => (work = work.then(step).catch(onFailure));
  return (before: AirCanvas, after: AirCanvas): void => {
    const [had, has] = [frameIdsOf(before), frameIdsOf(after)];
    for (const id of had) if (!has.has(id)) void queue(() => remove(id));
    for (const id of has) if (!had.has(id)) void queue(() => restore(id));
  };
}

/** Keeps the frames of the open canvas told of their schedules. */
export function useAirSchedules(): void {
  const { workspaceId, canvasId, onEdit } = useAirActions();
  const publish = useSetAtom(airSchedulesAtom);
  useEffect(() => {
    if (!canvasId || !desktopApi().isChannelAvailable(RPC_CHANNELS.automations.GET)) return undefined;
    const place = { workspaceId, canvasId };
    const stopFollowing = onEdit(followFrames(place, failWith(i18n.t('air.schedule.failed'))));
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
      turn++;
      stopListening();
      stopFollowing();
      publish(null);
    };
  }, [workspaceId, canvasId, onEdit, publish]);
}
