import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { i18n } from '@velto/shared/i18n/instance';
import { useCallback, useEffect, useRef } from 'react';
import type { Session } from '../../shared/types.ts';
import { useNavigation } from '../context/NavigationContext.tsx';
import { desktopApi } from '../lib/desktop-api.ts';
import { reportError } from '../lib/error-reporter.ts';
import { fitNotificationBody } from '../lib/notification-text.ts';

/** Only a desktop shows notifications; a server without one doesn't know their channel. */
const canNotify = (): boolean => desktopApi().isChannelAvailable(RPC_CHANNELS.notification.SHOW);

export type ShowSessionNotification = (session: Session, text?: string) => void;

/** Tells of what happened in a session while nobody looks at this window. */
export function useSessionNotifications(workspaceId: string): ShowSessionNotification {
  const isFocused = useRef(true);
  useEffect(() => {
    if (!canNotify()) return undefined;
    const follow = (focused: boolean) => {
      isFocused.current = focused;
    };
    desktopApi().getWindowFocusState().then(follow, reportError);
    return desktopApi().onWindowFocusChange(follow);
  }, []);
  return useCallback(
    (session, text) => {
      if (isFocused.current || !canNotify()) return;
      const title = session.name || i18n.t('notification.newMessage');
      const body = fitNotificationBody(text || i18n.t('notification.newMessageBody'));
      const show = async () => {
        const isWanted = await desktopApi().getNotificationsEnabled();
        if (isWanted) await desktopApi().showNotification(title, body, workspaceId, session.id);
      };
      show().catch(reportError);
    },
    [workspaceId],
  );
}

/** A click on a notification leads to what it told of. */
export function useNotificationNavigation(): void {
  const { navigate, navigateToSession } = useNavigation();
  useEffect(
    () =>
      desktopApi().onNotificationNavigate(({ sessionId, route }) => {
        if (route) navigate(route);
        else if (sessionId) navigateToSession(sessionId);
      }),
    [navigate, navigateToSession],
  );
}
