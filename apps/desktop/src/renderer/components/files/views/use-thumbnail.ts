import { useEffect, useState } from 'react';
import { readPicture } from '../read-picture.ts';
import { ThumbnailQueue } from './thumbnail-queue.ts';

const THUMBNAIL_EDGE = 512;

const thumbnails = new ThumbnailQueue();

/** Undefined while it is on its way, null when it can't be made; the setter is for one that fails to be drawn. */
export function useThumbnail(path: string, mtime: number, edge = THUMBNAIL_EDGE) {
  const key = `${edge}:${mtime}:${path}`;
  const [picture, setPicture] = useState(() => thumbnails.peek(key));
  useEffect(() => thumbnails.request(key, () => readPicture(path, edge), setPicture), [key, path, edge]);
  return [picture, setPicture] as const;
}
