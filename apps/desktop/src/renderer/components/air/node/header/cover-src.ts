import { thumbnailUrl } from '../../../../../shared/thumbnail-url.ts';

/** Older canvases hold a path. */
export const coverSrc = (cover: string): string =>
  /^(?:data|blob|thumbnail|https?):/.test(cover) ? cover : thumbnailUrl(cover);
