import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { i18n } from '@velto/shared/i18n/instance';
import { useSetAtom } from 'jotai';
import { useEffect, useMemo, useRef } from 'react';
import type { Session } from '../../shared/types.ts';
import { focusAirNodeAtom } from '../atoms/air.ts';
import { parseAirFocusRoute } from '../lib/air/air-focus.ts';
import { mayLeaveScreen } from '../components/ui/leave-page.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { reportError } from '../lib/error-reporter.ts';
import { BODY_LENGTH, fitNotificationBody } from '../lib/text/notification-text.ts';
import { navigate, routes } from '../lib/navigate.ts';

/** Only a desktop shows notifications; a server without one doesn't know their channel. */
const canNotify = (): boolean => desktopApi().isChannelAvailable(RPC_CHANNELS.notification.SHOW);

export type ShowSessionNotification = (session: Pick<Session, 'id' | 'name'>, text?: string) => void;

export interface Notifications {
  showSessionNotification: ShowSessionNotification;
  /** For what has no chat to land in, such as the run of a flow. */
  showRouteNotification: (title: string, body: string, route: string) => void;
}

/** Tells of what happened while nobody looks at this window. The operations stay the same. */
export function useNotifications(workspaceId: string): Notifications {
  const isFocused = useRef(true);
  useEffect(() => {
    if (!canNotify()) return undefined;
    // The page knows for itself; the host would answer for any window, also one in front of this.
    isFocused.current = document.hasFocus();
    return desktopApi().onWindowFocusChange((focused) => {
      isFocused.current = focused;
    });
  }, []);
  return useMemo(() => {
    const show = async (title: string, body: string, sessionId: string, ...route: [route?: string]) => {
      if (isFocused.current || !canNotify() || !(await desktopApi().getNotificationsEnabled())) return;
      await desktopApi().showNotification(title, body, workspaceId, sessionId, ...route);
    };
    return {
      showSessionNotification(session, text) {
        const body = fitNotificationBody(text || i18n.t('notification.newMessageBody'));
        show(session.name?.slice(0, BODY_LENGTH) || i18n.t('notification.newMessage'), body, session.id).catch(
          reportError,
        );
      },
      showRouteNotification(title, body, route) {
        show(title, body.slice(0, BODY_LENGTH), '', route).catch(reportError);
      },
    };
  }, [workspaceId]);
}

/** A click on a notification leads to what it told of. */
export function useNotificationNavigation(): void {
  const focusNode = useSetAtom(focusAirNodeAtom);
  useEffect(
    () =>
      desktopApi().onNotificationNavigate(({ sessionId, route }) => {
        const lead = () => {
          const node = parseAirFocusRoute(route);
          if (node) focusNode(node);
          else if (route) navigate(route);
          else if (sessionId) navigate(routes.view.allSessions(sessionId));
        };
        void mayLeaveScreen().then((isAgreed) => isAgreed && lead());
      }),
    [focusNode],
  );
}
