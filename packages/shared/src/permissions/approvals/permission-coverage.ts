import { isAbsolute } from 'node:path';
import {
  behindRun,
  behindTimeout,
  commandBaseName,
  followCommandLine,
  isReadOnly,
  toCommand,
  unsafeCommand,
  type SimpleCommand,
  type ValidationReason,
} from '../commands/index.ts';
import { findFarDrives } from '../gate/far-drives.ts';
import { expandHome } from '../gate/mode-paths.ts';
import type { CompiledBashPattern } from '../rules/permissions-merge.ts';
import { needsWalls } from '../rules/permissions-patterns.ts';
import { needsConsentEachTime } from './each-time.ts';
import { NETWORK_COMMANDS } from './permission-commands.ts';
import { changesServer, reachesOnly } from './permission-hosts.ts';
import { isOnlyCopy, SeenPlaces, type ChatFolders } from './seen-places.ts';
import { mayReplaceFiles } from './told-acts.ts';
import { ToldThings } from './told-things.ts';

/** What the user allowed for the rest of the session. */
export interface SessionApprovals {
  isCommandWhitelisted(key: string): boolean;
  isDomainWhitelisted(domain: string): boolean;
  /** What the lines had named by which the program was allowed. */
  seenWith(key: string): ReadonlySet<string>;
}

export interface ShellPlace extends ChatFolders {
  /** Where the line starts, if not in the working folder. */
  shellFolder?: string | undefined;
  /** Programs that run without walls in this line, so that no rule counts that needs these. */
  open?: ReadonlySet<string> | undefined;
  /** Whether a file says what agents may do, or starts by itself. */
  grantsRights(filePath: string): boolean;
  /** Whether an agent may write a file unasked, and so also what a program prints. */
  mayWriteTo?(filePath: string): boolean;
}

interface ShellRules {
  readOnlyBashPatterns: readonly CompiledBashPattern[];
  deniedBashPatterns: readonly CompiledBashPattern[];
}

export interface Uncovered {
  /** The first command that no approval covers; undefined where the line can't be read. */
  command?: string;
  /** What an approval of it has to remember; undefined where it is asked about each time. */
  sees?: string[];
  /** Whether an approval covers just what was said, and nothing else that the program can do. */
  isExact?: boolean;
}

type Unseen = Required<Pick<Uncovered, 'sees' | 'isExact'>>;

/**
 * Undefined where every command of a line only reads or was allowed for good. An approval is for one program, and for
 * what the user has seen of it: after "npm", neither `npm test; rm -rf ~` nor `npm --prefix ~ test` runs unasked.
 */
export function findUncovered(
  line: string,
  approvals: SessionApprovals,
  config: ShellRules,
  place: ShellPlace,
): Uncovered | undefined {
  const judge = new LineJudge(approvals, config, place);
  const result = followCommandLine(
    line,
    (command) => judge.judge(command),
    (command) => judge.look(command),
    // A relative path hangs on the folder that the shell is in by then.
    (path) => isAbsolute(expandHome(path)) && place.mayWriteTo?.(path) === true,
  );
  return result.allowed ? undefined : judge.explain(result.reason);
}

class LineJudge {
  readonly #approvals: SessionApprovals;
  readonly #config: ShellRules;
  readonly #place: ShellPlace;
  readonly #told: ToldThings;
  readonly #isFar: (path: string) => boolean;
  #seen: SeenPlaces | undefined;
  /** By the whole command, as in "timeout 60 npm test". */
  readonly #approved = new Map<SimpleCommand, SimpleCommand>();
  /** What an approval of the command has to remember that `judge` has refused. */
  #seesOfRefused: () => Unseen | undefined = () => undefined;
  #uncovered: Uncovered | undefined;

  constructor(approvals: SessionApprovals, config: ShellRules, place: ShellPlace) {
    const { workingDirectory, shellFolder = workingDirectory, ownFolder = workingDirectory } = place;
    this.#approvals = approvals;
    this.#config = config;
    this.#place = place;
    this.#isFar = findFarDrives([workingDirectory, shellFolder, ownFolder]);
    this.#told = new ToldThings(shellFolder, this.#isFar);
  }

  /** By the words alone. */
  judge(command: SimpleCommand): ValidationReason | undefined {
    const { readOnlyBashPatterns, deniedBashPatterns } = this.#config;
    const isOpen = this.#place.open?.has(command.name);
    const rules = isOpen ? readOnlyBashPatterns.filter((rule) => !needsWalls(rule)) : readOnlyBashPatterns;
    if (isReadOnly(command, rules, deniedBashPatterns)) return undefined;
    const program = programOf(command);
    const base = commandBaseName(program.name);
    const isNetwork = NETWORK_COMMANDS.has(base);
    const reaches = (isAllowed: (host: string) => boolean) => reachesOnly(program, base, isAllowed);
    const mayBeAllowed =
      !this.#isDenied(command) &&
      !this.#isDenied(program) &&
      (isNetwork ? reaches(() => true) : !needsConsentEachTime(program));
    const isExact = isNetwork && changesServer(program);
    const isAllowed = () => {
      if (isExact) return this.#approvals.seenWith(program.name).has(program.text);
      if (isNetwork) return reaches((host) => this.#approvals.isDomainWhitelisted(host));
      return this.#approvals.isCommandWhitelisted(program.name);
    };
    if (mayBeAllowed && isAllowed()) {
      if (!isNetwork) this.#approved.set(command, program);
      return undefined;
    }
    this.#seesOfRefused = () => {
      this.#told.follow(command);
      if (!mayBeAllowed) return undefined;
      return isNetwork ? { sees: isExact ? [program.text] : [], isExact } : this.#findUnseen(program);
    };
    return unsafeCommand(program);
  }

  /** By what the words lead to. */
  look(command: SimpleCommand): ValidationReason | undefined {
    this.#told.follow(command);
    const program = this.#approved.get(command);
    const unseen = program && this.#findUnseen(program);
    if (!program || unseen?.sees.length === 0) return undefined;
    this.#uncovered = { command: program.text, ...unseen };
    return unsafeCommand(program);
  }

  explain({ command }: ValidationReason): Uncovered {
    if (this.#uncovered || command === undefined) return this.#uncovered ?? {};
    return { command, ...this.#seesOfRefused() };
  }

  #isDenied({ text }: SimpleCommand): boolean {
    return this.#config.deniedBashPatterns.some(({ regex }) => regex.test(text));
  }

  /** Undefined where no approval can cover what the program is told. */
  #findUnseen(program: SimpleCommand): Unseen | undefined {
    const told = this.#told.of(program);
    if (!told) return undefined;
    const allowed = this.#approvals.seenWith(program.name);
    const seen = (this.#seen ??= new SeenPlaces(this.#place, this.#isFar));
    const standings = told.places.flatMap((place) => seen.standingsOf(place, allowed));
    // What is added to a commit is only read.
    const mayWrite = !program.text.startsWith('git add ');
    const grantsRights = (place: string) => mayWrite && this.#place.grantsRights(place);
    const isLost = (place: string) => mayReplaceFiles(behindRun(program)) && isOnlyCopy(place, this.#isFar);
    const isAskedEachTime = (place: string) => grantsRights(place) || isLost(place);
    if (standings.some(({ is }) => is === 'never') || told.places.some(isAskedEachTime)) return undefined;
    const places = standings.flatMap((standing) => (standing.is === 'new' ? standing.place : []));
    const sees = [...new Set([...places, ...told.texts.filter((text) => !allowed.has(text))])];
    return { sees, isExact: told.act !== undefined };
  }
}

const PREPARES_SHELL = /^(?:source|\.) \S*\bbin\/activate$/;

/** To the user `timeout 60 npm test` is npm, and what prepares the shell for a Python project a program of its own. */
function programOf(command: SimpleCommand): SimpleCommand {
  const isPreparing = PREPARES_SHELL.test(command.text) && !command.words[1]?.isPattern;
  const program = isPreparing ? toCommand(command.words.slice(1)) : behindTimeout(command);
  return { ...program, ...(command.fedBy && { fedBy: command.fedBy }) };
}
