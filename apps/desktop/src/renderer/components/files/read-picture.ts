import { desktopApi } from '../../lib/desktop-api.ts';
import { readDataUrl } from '../../lib/read-data-url.ts';
import { extOf } from '../../lib/workspace-files.ts';

/** The server's decoder refuses these, and the browser draws them itself. */
const UNSCALED = ['svg', 'bmp', 'ico'];

export const readPicture = (path: string, maxEdge: number): Promise<string> =>
  UNSCALED.includes(extOf(path)) ? readDataUrl(path) : desktopApi().readFilePreviewDataUrl(path, maxEdge);
