import { existsSync, readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { BROWSER_FOLDERS } from '@velto/core/paths';
import { isWithin, realpathIfExists } from './path-security.ts';

/**
 * What no model gets to see: the user's keys, which any program of this machine can decrypt, and the sign-ins of the
 * browser and to WhatsApp. Whoever had made an agent read them would have them.
 */
export const getKeyFolder = (): string => join(homedir(), '.velto');
export const getSettingsFolder = (): string => process.env.VELTO_CONFIG_DIR || getKeyFolder();

/** The store with its copies, and with what is just being written to it. */
export const KEY_STORE = /^credentials\.enc|\.tmp$/;

/** In the folder of the settings; "*" stands for any workspace. */
export const SIGN_INS: readonly string[] = ['browser', 'workspaces/*/messaging/whatsapp-auth'];

export function namesIn(folder: string): string[] {
  return attempt(() => readdirSync(folder), []);
}

/** The sign-ins that exist, by their real paths. */
export function findSignIns(): string[] {
  const settings = getSettingsFolder();
  const workspaces = namesIn(join(settings, 'workspaces'));
  const inSettings = SIGN_INS.flatMap((path) =>
    path.includes('*') ? workspaces.map((name) => path.replace('*', name)) : path,
  ).map((path) => join(settings, path));
  const inHome = BROWSER_FOLDERS.map((name) => join(homedir(), name));
  const places = [...inSettings, ...inHome].filter((path) => existsSync(path));
  return [...new Set(places.map(realpathIfExists))];
}

/** All guarded places that exist, by their real paths. */
export function findGuardedPlaces(): string[] {
  const folder = getKeyFolder();
  const keys = namesIn(folder).filter((name) => KEY_STORE.test(name));
  return [...keys.map((name) => realpathIfExists(join(folder, name))), ...findSignIns()];
}

/** What a program was started with, which holds keys too, and its memory. */
const OF_PROGRAM = /^\/proc\/\d+\/(?:task\/\d+\/)?(?:environ|mem)$/;

export const GUARDED_REFUSAL =
  "The user's keys and sign-ins cannot be read, nor what programs were started with, which holds keys too.";

/**
 * The file that a path leads to, for whoever opens one on behalf of a model. Throws where it is guarded or missing.
 *
 * No earlier look at the path would do: programs trim it, expand it and try other spellings, and only the real path
 * says which file that comes to.
 */
export function fileForModel(path: string): string {
  const file = realpathSync.native(path);
  if (OF_PROGRAM.test(file) || findGuardedPlaces().some((place) => isWithin(place, file))) {
    throw new Error(GUARDED_REFUSAL);
  }
  return file;
}
