import { homedir } from 'node:os';
import { basename, matchesGlob } from 'node:path';
import { findSecretPlaces } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { findFiles, leadsTo, mayLeadTo } from '../approvals/found-files.ts';
import { lineNames, placesIn, type Folders } from '../approvals/named-files.ts';
import { findFarDrives, passesThrough } from './far-drives.ts';
import { realPlaces } from './mode-paths.ts';

/**
 * What programs were started with: agents and servers get keys so. The others lead to any folder, namely the one that
 * the program is in or has opened by then.
 */
const OF_PROGRAMS = [
  ...['environ', 'mem', 'cwd/*', 'root/*', 'fd/*/*'].flatMap((name) => [`/proc/*/${name}`, `/proc/*/task/*/${name}`]),
  '/dev/fd/*/*',
  '/dev/stdin/*',
];
const OUR_FOLDER = new RegExp(`^/proc/${process.pid}/(?:task/\\d+/)?(?:cwd|fd/\\d+)$`);
/**
 * Looked up from here, "/proc/self/cwd" and "/dev/stdin" are ours, and not those of the program that is told of them.
 */
const leadsToOurs = (path: string) =>
  process.platform === 'linux' && passesThrough(path, (place, isLast) => !isLast && OUR_FOLDER.test(place));
/** A search goes through these to the same. */
const ABOVE_ENVIRONMENT = /^\/proc(?:\/\d+(?:\/task(?:\/\d+)?)?)?$/;

/** What a search is told to look at it goes through, whatever keeps it out otherwise, see `keepSearchesOut`. */
const includes = (glob: string, name: string) =>
  [glob, ...glob.split(/[\s,]+/)].some((each) => matchesGlob(name, basename(each)));

/** A line that goes from folder to folder names the same places again with each command. */
export function askOnce(test: (path: string) => boolean): (path: string) => boolean {
  const answers = new Map<string, boolean>();
  return (path) => {
    const answer = answers.get(path) ?? test(path);
    answers.set(path, answer);
    return answer;
  };
}

export const SECRETS_REFUSAL =
  "The user's keys and sign-ins cannot be read, nor what programs were started with, which holds keys too.";

/**
 * Whether a call that only reads is told of a file with the user's keys or sign-ins. What a command line finds without
 * being told of it is hidden where the line runs, see `read-only-shell.ts`.
 */
export function namesSecrets(
  toolName: string,
  { file_path, path, command, glob }: Record<string, unknown>,
  { workingDirectory = homedir(), shellFolder = workingDirectory }: Partial<Folders> = {},
): boolean {
  const secrets = [...findSecretPlaces(), ...OF_PROGRAMS];
  const isFar = findFarDrives([workingDirectory, shellFolder, ...secrets]);
  const placesOf = (named: string) => realPlaces(named, isFar);
  const isUnclear = (named: string) => !isFar(named) && leadsToOurs(named);
  const isSecret = askOnce(
    (named) => isUnclear(named) || placesOf(named).some((place) => secrets.some((secret) => leadsTo(place, secret))),
  );
  const mayFind = askOnce(
    (pattern) =>
      isUnclear(pattern) ||
      placesOf(pattern).some((place) => mayLeadTo(place, secrets)) ||
      // The pattern may find a link that leads there.
      Boolean(findFiles(pattern, isFar)?.some(isSecret)),
  );
  if (toolName === 'Bash') return lineNames(String(command), { workingDirectory, shellFolder }, isSecret, mayFind);
  const isInView = (place: string) =>
    ABOVE_ENVIRONMENT.test(place) ||
    (typeof glob === 'string' && secrets.some((secret) => isWithin(place, secret) && includes(glob, basename(secret))));
  return [file_path, path ?? (glob && '.')]
    .filter((named) => typeof named === 'string')
    .flatMap((named) => placesIn([workingDirectory, shellFolder], named))
    .some((named) => isSecret(named) || placesOf(named).some(isInView));
}
