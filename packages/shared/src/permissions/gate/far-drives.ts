import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';

/** Of the system's list of what is mounted: its place, where another machine or a program serves it. */
const SERVED = /^\S+ (\S+) (?:nfs|cifs|smb|ceph|afs|davfs|autofs|fuse\.)/gm;

export const servedPlaces = (mounts: string): string[] =>
  Array.from(mounts.matchAll(SERVED), ([, place = '']) =>
    place.replace(/\\(\d{3})/g, (_code, digits: string) => String.fromCharCode(Number.parseInt(digits, 8))),
  );

function findDrives(): string[] {
  try {
    if (process.platform === 'linux') return servedPlaces(readFileSync('/proc/self/mounts', 'utf8'));
    const volumes = process.platform === 'darwin' ? readdirSync('/Volumes', { withFileTypes: true }) : [];
    return volumes.filter((entry) => entry.isDirectory()).map(({ name }) => join('/Volumes', name));
  } catch {
    return [];
  }
}

/**
 * Tells of a path whether it leads to a network drive, other than those that hold the home folder and these. A look at
 * one that is away takes minutes or never ends, and everybody would wait for it.
 */
export function findFarDrives(near: readonly string[]): (path: string) => boolean {
  const drives = findDrives().filter((drive) => ![homedir(), ...near].some((folder) => isWithin(drive, folder)));
  return (path) => drives.length > 0 && leadsToOne(drives, path);
}

const MOST_LINKS = 40;

/** Goes link by link, since the system would follow them to the drive. */
export const leadsToOne = (drives: readonly string[], path: string): boolean =>
  passesThrough(path, (place) => drives.includes(place));

/**
 * Whether such a place lies on the way, with links not yet followed. `isLast`: nothing of the path is left behind it.
 */
export function passesThrough(path: string, isSuch: (place: string, isLast: boolean) => boolean): boolean {
  const names = path.split('/').filter(Boolean);
  let place = '/';
  for (let links = 0; names.length > 0 && links < MOST_LINKS;) {
    const next = join(place, names.shift()!);
    if (isSuch(next, names.length === 0)) return true;
    const target = linkTarget(next);
    if (target === undefined) {
      place = next;
    } else {
      links++;
      names.unshift(...target.split('/'));
      if (isAbsolute(target)) place = '/';
    }
  }
  return false;
}

export function linkTarget(path: string): string | undefined {
  return attempt(() => readlinkSync(path));
}
