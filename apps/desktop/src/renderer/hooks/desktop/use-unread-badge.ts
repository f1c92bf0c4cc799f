import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { useEffect } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { drawBadgeOnIcon } from './draw-badge.ts';

/** Draws the number of unread chats into the page's icon, which task bars show as the window's. */
export function useUnreadBadge(): void {
  useEffect(() => {
    const api = desktopApi();
    const link = document.querySelector<HTMLLinkElement>('link[rel="icon"]');
    if (!link || !api.isChannelAvailable(RPC_CHANNELS.badge.REFRESH)) return undefined;
    const plain = { href: link.href, type: link.type };
    let wanted = 0;
    const show = async (count: number) => {
      if (count === wanted) return;
      wanted = count;
      const icon = count > 0 ? { href: await drawBadgeOnIcon(plain.href, count), type: 'image/png' } : plain;
      if (count === wanted) Object.assign(link, icon);
    };
    const refresh = () => void api.refreshBadge().catch(reportError);
    const stopDrawing = api.onBadgeDraw(({ count }) => void show(count).catch(reportError));
    const stopRefreshing = api.onReconnected(refresh);
    refresh();
    return () => {
      stopDrawing();
      stopRefreshing();
      void show(0);
    };
  }, []);
}
