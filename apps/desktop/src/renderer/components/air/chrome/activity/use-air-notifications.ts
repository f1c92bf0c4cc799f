/*
 * Keeps notificationsAtom in step with the nodes active on the canvas and shows a notification for
 * each entry that is new. A store subscription drives it, not a render.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { activeAirNodesAtom, notificationsAtom } from '../../../../atoms/air-activity.ts';
import type { Notifications } from '../../../../hooks/use-notifications.ts';
import { withRequests } from '../../../../lib/air/air-activity.ts';
import { airFocusRoute } from '../../../../lib/air/air-focus.ts';
import { isWindowWorkspace } from '../../../../lib/connection/window-workspace.ts';

export const WAIT_KEYS = {
  'awaiting-auth': 'air.activity.needsSignIn',
  'awaiting-answer': 'air.activity.needsAnswer',
};

/** Runs for the whole window: a node that waits has to be heard of while the canvas is closed. */
export function useAirNotifications(notify: Notifications['showRouteNotification']): void {
  const store = useStore();
  useEffect(
    () =>
      store.sub(activeAirNodesAtom, () => {
        // Taken before the write below, as the list that new entries are told apart from.
        const known = store.get(notificationsAtom);
        const entries = withRequests(known, store.get(activeAirNodesAtom), Date.now());
        store.set(notificationsAtom, entries);
        for (const entry of entries) {
          // The comparison is by object identity, so an unchanged entry has to come back from
          // withRequests as the same object, or it would be announced again.
          const isNew = entry.resolvedAt === undefined && !known.includes(entry);
          // An entry skipped here stays in the atom; only its notification is left out.
          if (!isNew || !isWindowWorkspace(entry.workspaceId)) continue;
          notify(entry.title || i18n.t('common.untitled'), i18n.t(WAIT_KEYS[entry.kind]), airFocusRoute(entry));
        }
      }),
    [store, notify],
  );
}
