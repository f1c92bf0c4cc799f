import { i18n } from '@velto/shared/i18n/instance';
import { drawApart, MOST_PIXELS } from '@velto/ui';
import { desktopApi } from './desktop-api.ts';

const SVG = 'data:image/svg+xml;base64,';
const LONGEST_EDGE = 4096;

/** Unpacks none of them: the size of a picture stands at its beginning. */
async function countPixels(address: string): Promise<number> {
  const image = new Image();
  const { promise, resolve } = Promise.withResolvers<unknown>();
  image.addEventListener('load', resolve);
  image.addEventListener('error', resolve);
  image.src = address;
  await promise;
  return image.naturalWidth * image.naturalHeight;
}

/** Also for pictures that an agent made, one of which could stop the window that draws it. */
export async function readDataUrl(path: string): Promise<string> {
  const address = await desktopApi().readFileDataUrl(path);
  if (!address.startsWith(SVG)) {
    const pixels = await countPixels(address);
    // None has one that the browser can't read, such as a photo of an iPhone.
    const isDrawn = pixels > 0 && pixels <= MOST_PIXELS;
    return isDrawn ? address : desktopApi().readFilePreviewDataUrl(path, LONGEST_EDGE);
  }
  const drawn = await drawApart(address);
  if (drawn === undefined) throw new Error(i18n.t('foreign.imageFailed'));
  return drawn;
}
