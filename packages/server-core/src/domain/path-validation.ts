import { statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { expandPath } from '@velto/shared/utils/paths';

type PathCheck = { valid: true } | { valid: false; reason: string };

const valid: PathCheck = { valid: true };
const refuse = (reason: string): PathCheck => ({ valid: false, reason });

/** The parts of the file system that the checks ask, replaceable in tests. */
interface Stat {
  (path: string): { isDirectory(): boolean };
}

/** Whether a path that a client sent can be one of this server's; a client may run on another system. */
export function validatePathFormat(path: string, platform: NodeJS.Platform = process.platform): PathCheck {
  const text = path.trim();
  if (!text) return refuse('Path is required.');
  if (platform === 'win32') {
    if (text.startsWith('/')) {
      return refuse('Unix path is not valid on this server. Use a Windows path (e.g., C:\\...).');
    }
    const absolute = /^[a-z]:[\\/]/i.test(text) || /^\\\\[^\\]+\\[^\\]+/.test(text);
    return absolute
      ? valid
      : refuse('Path must be an absolute Windows path (e.g., C:\\... or \\\\server\\share\\...).');
  }
  if (/^[a-z]:([\\/]|$)/i.test(text)) {
    return refuse('Windows drive path is not valid on this server. Use a server-side path.');
  }
  if (text.startsWith('\\\\')) return refuse('UNC path is not valid on this server. Use a server-side path.');
  return text.startsWith('/') ? valid : refuse('Path must be absolute (start with /).');
}

/** Agents write a folder with "~", also into the files of flows and tasks. */
export const withHome = (path: string): string => {
  const text = path.trim();
  return /^~(?:\/|$)/.test(text) ? expandPath(text) : text;
};

export function isValidWorkingDirectory(
  path: string,
  platform: NodeJS.Platform = process.platform,
  stat: Stat = statSync,
): PathCheck {
  const text = path.trim();
  const format = validatePathFormat(text, platform);
  if (!format.valid) return format;
  try {
    return stat(text).isDirectory() ? valid : refuse(`Not a directory: ${text}`);
  } catch {
    return refuse(`Directory not found: ${text}`);
  }
}

/** A workspace folder may be missing as long as it can be created. */
export function isValidWorkspaceRootPath(
  path: string,
  platform: NodeJS.Platform = process.platform,
  stat: Stat = statSync,
): PathCheck {
  const text = path.trim();
  const format = validatePathFormat(text, platform);
  if (!format.valid) return format;
  const { dirname } = platform === 'win32' ? win32 : posix;
  for (let folder = text; ;) {
    const isDirectory = directoryAt(folder, stat);
    if (isDirectory) return valid;
    if (isDirectory === false) {
      return refuse(folder === text ? `Not a directory: ${text}` : `Parent path is not a directory: ${folder}`);
    }
    const parent = dirname(folder);
    if (!parent || parent === folder) return refuse(`Parent directory not found: ${folder}`);
    folder = parent;
  }
}

function directoryAt(path: string, stat: Stat): boolean | undefined {
  try {
    return stat(path).isDirectory();
  } catch {
    return undefined;
  }
}
