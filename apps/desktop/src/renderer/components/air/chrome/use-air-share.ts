/*
 * Gives a callback that shares the sessions behind a node's blocks, and tells by toast when there
 * are none or when sharing fails.
 */
import type { AirBlock, AirGroup } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/air/spec';
import { useTranslation } from 'react-i18next';
import { useSessionSharing } from '../../app-shell/session-list/menus/use-session-sharing.ts';
import { toast } from '../../ui/toaster.tsx';
import { failWith } from '../../window/show-failure.ts';

/** Answers what publishes a node as the chats are published: a chat's sessions end to end, with its look. */
export function useAirShare(blocks: readonly AirBlock[], group?: AirGroup): () => void {
  const { t } = useTranslation();
  // Blocks without a session drop out, and a session that several blocks share counts once, at its
  // first place.
  const sessionIds = [...new Set(blocks.flatMap(({ sessionId }) => sessionId ?? []))];
  const { share } = useSessionSharing(sessionIds[0] ?? '');
  return () => {
    if (sessionIds.length === 0) return void toast.error(t('air.share.nothingYet'));
    const { name, icon, color, cover, coverY } = group ?? {};
    // Only a group passes its look and the whole list. For a lone block sessionIds is undefined,
    // which leaves the one session that the hook was given.
    const node = { air: compact({ name, icon, color, cover, coverY }), sessionIds: group && sessionIds };
    return void share(undefined, node).catch(failWith(t('toast.failedToShare')));
  };
}
