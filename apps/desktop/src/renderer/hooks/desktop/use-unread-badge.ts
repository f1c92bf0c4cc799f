/*
 * Keeps the page's icon in step with the number of unread chats. The host pushes counts, and the
 * hook asks for one on mount and again after a reconnect, as pushes may have been missed
 * meanwhile. Drawing is asynchronous, so the count wanted last decides which finished picture is
 * used. At zero and on unmount the plain icon returns.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { useEffect } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';

const SIZE = 256;
/** A large share of the icon, since task bars show it at 16 to 32 pixels. */
const RADIUS = 0.3 * SIZE;

/** The icon with a count in its corner, as a PNG data URL. */
async function drawBadgeOnIcon(iconUrl: string, count: number): Promise<string> {
  const icon = Object.assign(new Image(), { src: iconUrl });
  await icon.decode().catch((cause) => Promise.reject(new Error('Failed to load icon image', { cause })));
  const canvas = Object.assign(document.createElement('canvas'), { width: SIZE, height: SIZE });
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('Could not get canvas context');
  pen.drawImage(icon, 0, 0, SIZE, SIZE);

  // The circle touches the top and right edges: with a radius of 76.8 its centre lies at 179.2,
  // 76.8.
  const [x, y] = [SIZE - RADIUS, RADIUS];
  // Saving and restoring keeps the shadow to the circle; otherwise the label would cast one too.
  pen.save();
  Object.assign(pen, { shadowColor: 'rgba(0, 0, 0, 0.4)', shadowBlur: 0.06 * SIZE, shadowOffsetY: 0.015 * SIZE });
  pen.fillStyle = '#FF3B30';
  pen.arc(x, y, RADIUS, 0, 2 * Math.PI);
  pen.fill();
  pen.restore();

  // 99 is written in full at 96 pixels, while 100 becomes `99+` at about 65 pixels so that three
  // characters fit.
  const label = count > 99 ? '99+' : String(count);
  pen.font = `700 ${RADIUS * (count > 99 ? 0.85 : 1.25)}px system-ui, sans-serif`;
  Object.assign(pen, { fillStyle: '#FFFFFF', textAlign: 'center', textBaseline: 'middle' });
  pen.fillText(label, x, y);
  return canvas.toDataURL('image/png');
}

/** Draws the number of unread chats into the page's icon, which task bars show as the window's. */
export function useUnreadBadge(): void {
  useEffect(() => {
    const api = desktopApi();
    const link = document.querySelector<HTMLLinkElement>('link[rel="icon"]');
    if (!link || !api.isChannelAvailable(RPC_CHANNELS.badge.REFRESH)) return undefined;
    // Read before anything is drawn. Later `link.href` holds a drawn picture, and using that as
    // the base would put one badge on top of another.
    const plain = { href: link.href, type: link.type };
    let wanted = 0;
    const show = async (count: number) => {
      if (count === wanted) return;
      // Set before the drawing starts. If 5 arrives while 3 is being drawn, the finished 3 no
      // longer matches and is thrown away.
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
      // Also makes a drawing still under way outdated, so it can't replace the plain icon after
      // unmount.
      void show(0);
    };
  }, []);
}
