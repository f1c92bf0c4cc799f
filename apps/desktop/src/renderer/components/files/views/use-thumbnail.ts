import { useEffect, useState } from 'react';
import { thumbnailUrl } from '../../../../shared/thumbnail-url.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { readPicture } from '../read-picture.ts';
import { ThumbnailQueue } from './thumbnail-queue.ts';

const THUMBNAIL_EDGE = 512;
/** A tile that is flung past is gone sooner, and so costs no picture. */
const SETTLE_MS = 150;

const thumbnails = new ThumbnailQueue();

/**
 * The application's own thumbnails are kept on the disk and reach the page as images. The server's previews are made
 * anew each time and come as text of half a megabyte, so they only stand in: for remote files and rare formats.
 */
async function readThumbnail(path: string, mtime: number): Promise<string> {
  const askServer = () => readPicture(path, THUMBNAIL_EDGE);
  if ((await desktopApi().getTransportConnectionState()).mode === 'remote') return askServer();
  const image = new Image();
  image.src = thumbnailUrl(path, mtime);
  return image.decode().then(() => image.src, askServer);
}

/** Undefined while it is on its way, null when it can't be made; the setter is for one that fails to be drawn. */
export function useThumbnail(path: string, mtime: number, edge: number | 'tile' = THUMBNAIL_EDGE) {
  const key = `${edge}:${mtime}:${path}`;
  const [picture, setPicture] = useState(() => thumbnails.peek(key));
  useEffect(() => {
    const load = () => (edge === 'tile' ? readThumbnail(path, mtime) : readPicture(path, edge));
    const request = () => thumbnails.request(key, load, setPicture);
    if (edge !== 'tile' || thumbnails.peek(key) !== undefined) return request();
    let withdraw: (() => void) | undefined;
    const timer = setTimeout(() => (withdraw = request()), SETTLE_MS);
    return () => {
      clearTimeout(timer);
      withdraw?.();
    };
  }, [key, path, mtime, edge]);
  return [picture, setPicture] as const;
}
