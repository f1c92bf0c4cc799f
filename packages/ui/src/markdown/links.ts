import { attempt } from '@velto/core/attempt';
const WEB_ADDRESS = /^(https?:|mailto:|tel:|velto:)/i;

export const isWebAddress = (target: string): boolean => WEB_ADDRESS.test(target);

/** A path with at least one folder and a name that ends in a short extension, an optional line number behind it. */
const FILE_PATH = /^([A-Za-z]:)?[\\/]?([^\\/:*?"<>|]+[\\/])+[^\\/:*?"<>|]*\.[A-Za-z]\w{0,7}(:\d+(-\d+)?)*$/;
/** As in `node src/app.ts`, `GET /users/a.json`, `fetch('/a/b').json` or `%TEMP%\a.log`. */
const COMMAND_OR_CALL = /^[a-z-][\w.-]* |\.[a-z]\w*,? .*[\\/]|\s[\\/]|[\\/]\s|\w[([]|[={}$%]/;

export const looksLikeFilePath = (text: string): boolean =>
  text.length < 260 && FILE_PATH.test(text) && !COMMAND_OR_CALL.test(text);

/** Of a link's target what the file system knows: without its line number and without URL escapes. */
export function toFilePath(target: string): string {
  const path = target
    .replace(/^file:(\/\/(localhost)?)?(?=\/|[A-Za-z]:)/i, '')
    .replace(/^\/(?=[A-Za-z]:[\\/])/, '')
    .replace(/#(?!.*%5C)[^\\/.]*$/, '')
    .replace(/(:\d+){1,2}(-\d+)?$/, '');
  return attempt(() => decodeURIComponent(path), path);
}

/** The line that a link to a file names: `app.ts:12`, `app.ts:12:3` or `app.ts#L12`. */
export const linkedLine = (target: string): number | undefined =>
  Number(/(?::|#L)(\d+)(?::\d+)?(?:-L?\d+)?$/.exec(target)?.[1]) || undefined;

/** One letter before the colon is a drive. */
const OTHER_SCHEME = /^[a-z][\w+.-]+:/i;
/** Merely looking for a file there sends the user's login to that machine. */
export const isOnNetworkShare = (path: string): boolean => /^\s*[\\/]{2}/.test(path);

/** The file that a link names, if it names one on this machine. */
export function linkedFile(target: string): string | undefined {
  const path = toFilePath(target);
  return path && !OTHER_SCHEME.test(path) && !isOnNetworkShare(path) ? path : undefined;
}

const ABSOLUTE = /^([\\/]|~([\\/]|$)|[A-Za-z]:[\\/])/;

export const resolveInFolder = (path: string, folder: string | undefined): string =>
  !folder || ABSOLUTE.test(path) ? path : `${folder.replace(/[\\/]$/, '')}/${path}`;

/** A host in foreign letters as the network knows it: some of them pass for others. */
export const spellHost = (address: string): string =>
  /^https?:/i.test(address) ? (URL.parse(address)?.href ?? address) : address;
