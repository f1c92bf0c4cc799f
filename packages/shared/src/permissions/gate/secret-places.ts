import { homedir } from 'node:os';
import { relative, resolve } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { findGuardedPlaces } from '@velto/session-tools-core/runtime/guarded-files';
import { isWithin, realpathIfExists } from '@velto/session-tools-core/runtime/path-security';
import { followCommandLine, unsafeCommand, type SimpleCommand, type ValidationReason } from '../commands/index.ts';
import { findFiles, leadsTo, mayLeadTo, PATTERN } from '../approvals/found-files.ts';
import { placesIn, ToldThings, type Folders } from '../approvals/told-things.ts';
import { findFarDrives, passesThrough } from './far-drives.ts';
import { realPlaces } from './mode-paths.ts';
import { watchSearches } from './searches.ts';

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
export const leadsToOurs = (path: string) =>
  process.platform === 'linux' && passesThrough(path, (place, isLast) => !isLast && OUR_FOLDER.test(place));

/** A line that goes from folder to folder names the same places again with each command. */
export function askOnce(test: (path: string) => boolean): (path: string) => boolean {
  const answers = new Map<string, boolean>();
  return (path) => {
    const answer = answers.get(path) ?? test(path);
    answers.set(path, answer);
    return answer;
  };
}

/**
 * Of a line and of the scripts in it, whatever their language. A backslash that was left from "\(" would be the whole
 * drive on Windows.
 */
const BETWEEN_WORDS = /(?:\\?[\s'"`;|&<>()[\]{}=,])+/;
const MOST_WORDS = 400;

/**
 * A line can hold thousands of patterns that go through hundreds of folders each. Only the processor's time counts: on
 * a busy machine the clock runs out over a daily line.
 */
const LONGEST_SEARCH_MS = 500;

type Where = Partial<Folders>;

/** What the words of a line lead to as they stand there, with the folders in which it starts. */
function findPlaces(line: string, { workingDirectory = homedir(), shellFolder = workingDirectory }: Where) {
  const folders = [workingDirectory, shellFolder];
  const isFar = findFarDrives(folders);
  const text = line.replace(/\$(?:HOME\b|\{HOME\})/g, () => homedir());
  // Quotes may end a word, or stand inside it.
  const found = [text, text.replace(/["'\\]/g, '')].flatMap((each) => each.split(BETWEEN_WORDS));
  const words = [...new Set(found)].slice(0, MOST_WORDS);
  const named = words.flatMap((word) => placesIn(folders, word)).flatMap((path) => findFiles(path, isFar) ?? []);
  const places = new Set([...folders, ...named.filter((path) => !isFar(path))].map(realpathIfExists));
  return { words, places: [...places] };
}

/**
 * Whether a word of the line leads to the user's keys or sign-ins. Nobody is asked about that: the answer would be no,
 * and in Execute there is no question. What hides the name gets past this, and was written to do so.
 */
export function namesSecretsPlainly(line: string, where: Where = {}): boolean {
  const { words, places } = findPlaces(line, where);
  const goesElsewhere = words.includes('cd');
  return findGuardedPlaces().some((secret) =>
    places.some(
      (place) =>
        isWithin(secret, place) ||
        (goesElsewhere && isWithin(place, secret) && words.includes(relative(place, secret))),
    ),
  );
}

/**
 * Whether a command line is told of a file with the user's keys or sign-ins. What it finds without being told of it is
 * hidden where the line runs, see `read-only-shell.ts`. Where nothing can hide it, a search must not begin above it.
 */
export const mayReadSecrets = (line: string, where?: Where): boolean =>
  !followSecrets(line, where, canIsolateScripts(), unsafeCommand);

/** The programs of a line that may come upon such a file, be it by a search. */
export function findSecretReaders(line: string, where?: Where): ReadonlySet<string> {
  const names = new Set<string>();
  followSecrets(line, where, false, ({ name }) => void names.add(name));
  return names;
}

function followSecrets(
  line: string,
  { workingDirectory = homedir(), shellFolder = workingDirectory }: Where = {},
  areHidden: boolean,
  judgeRisky: (command: SimpleCommand) => ValidationReason | undefined,
): boolean {
  // Git's shell on Windows has them too, and every other path is read with a drive there.
  const secrets = [...findGuardedPlaces(), ...OF_PROGRAMS.map((path) => resolve(path))];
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
  const told = new ToldThings(shellFolder, isFar);
  let searchedMs = 0;
  const completes = (pattern: string) => {
    const startedAt = process.threadCpuUsage();
    const isFound = searchedMs > LONGEST_SEARCH_MS || mayFind(pattern);
    const { user, system } = process.threadCpuUsage(startedAt);
    searchedMs += (user + system) / 1000;
    return isFound;
  };
  const mayFindSecrets = areHidden
    ? () => false
    : watchSearches(() => {
        const { places } = findPlaces(line, { workingDirectory, shellFolder });
        return secrets.some((secret) => mayLeadTo(secret, places));
      });
  const look = (command: SimpleCommand) => {
    told.follow(command);
    const words = command.words.slice(1);
    const paths = told.pathsIn(words);
    const patterns = told.pathsIn(words.filter(({ isPattern }) => isPattern));
    const isRisky =
      mayFindSecrets(command) ||
      !paths ||
      !patterns ||
      paths.some(isSecret) ||
      patterns.some((path) => PATTERN.test(path) && completes(path));
    return isRisky ? judgeRisky(command) : undefined;
  };
  return followCommandLine(
    line,
    () => undefined,
    look,
    () => true,
  ).allowed;
}
