const WEB_ADDRESS = /^(https?:|mailto:|velto:)/i;

export const isWebAddress = (target: string): boolean => WEB_ADDRESS.test(target);

/** A path with at least one folder and a name that ends in a short extension, an optional line number behind it. */
const FILE_PATH = /^(~|\.{1,2}|[A-Za-z]:)?[\\/]?([\w.@ -]+[\\/])+[\w.@ -]*\.[A-Za-z]\w{0,7}(:\d+)*$/;

export const looksLikeFilePath = (text: string): boolean => text.length < 260 && FILE_PATH.test(text);

/** Of a link's target what the file system knows: without its line number and without URL escapes. */
export function toFilePath(target: string): string {
  const path = target.replace(/^file:\/\//i, '').replace(/(:\d+)+$/, '');
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
