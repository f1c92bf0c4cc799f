import { statSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { expandPath } from '@velto/shared/utils/paths';
import { type EngineText, say } from '@velto/shared/i18n/say';

type PathCheck = { valid: true } | { valid: false; reason: EngineText };

const valid: PathCheck = { valid: true };
const refuse = (reason: EngineText): PathCheck => ({ valid: false, reason });

/** The parts of the file system that the checks ask, replaceable in tests. */
interface Stat {
  (path: string): { isDirectory(): boolean };
}

/** Whether a path that a client sent can be one of this server's; a client may run on another system. */
export function validatePathFormat(path: string, platform: NodeJS.Platform = process.platform): PathCheck {
  const text = path.trim();
  if (!text) return refuse(say('engine.folder.required'));
  if (platform === 'win32') {
    if (text.startsWith('/')) {
      return refuse(say('engine.folder.unixPath'));
    }
    const absolute = /^[a-z]:[\\/]/i.test(text) || /^\\\\[^\\]+\\[^\\]+/.test(text);
    return absolute ? valid : refuse(say('engine.folder.notAbsoluteWindows'));
  }
  if (/^[a-z]:([\\/]|$)/i.test(text)) {
    return refuse(say('engine.folder.windowsPath'));
  }
  if (text.startsWith('\\\\')) return refuse(say('engine.folder.uncPath'));
  return text.startsWith('/') ? valid : refuse(say('engine.folder.notAbsolute'));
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
    return stat(text).isDirectory() ? valid : refuse(say('engine.folder.notDirectory', { path: text }));
  } catch {
    return refuse(say('engine.folder.notFound', { path: text }));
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
      return refuse(
        folder === text
          ? say('engine.folder.notDirectory', { path: text })
          : say('engine.folder.parentNotDirectory', { path: folder }),
      );
    }
    const parent = dirname(folder);
    if (!parent || parent === folder) return refuse(say('engine.folder.parentNotFound', { path: folder }));
    folder = parent;
  }
}

function directoryAt(path: string, stat: Stat): boolean | undefined {
  return attempt(() => stat(path).isDirectory());
}
