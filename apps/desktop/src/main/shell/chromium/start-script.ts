import {
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  readSync,
  rmSync,
  statfsSync,
  statSync,
} from 'node:fs';
import { replaceFile } from '@velto/shared/interceptor/replace-file';
import { BrowserProcess } from './browser-process.ts';

/** Debian's script runs each file in it. */
const SETTINGS_FOLDER = '/etc/chromium.d';
/** It also looks for this much room there. */
const SHARED_MEMORY = { folder: '/dev/shm', bytes: 4_080_218_931 };
const BROWSER_NAME = /chrom|edge/i;
/** Set by the shell itself. */
const SHELL_VARIABLES = new Set(['_', 'SHLVL', 'PWD', 'OLDPWD']);
const SECRET_NAME = /KEY|SECRET|TOKEN|PASS|CLIENT_ID/;
/** Without any, the browser shows a bar about missing keys over each window. Our own pages use none. */
const NO_KEY = 'no';

interface Command {
  program: string;
  flags: string[];
  env: Record<string, string>;
}

/**
 * On Linux the browser is mostly a script that runs some thirty small programs to find a few flags, which takes longer
 * than the rest of our start before it. What it came to holds until one of its files changes.
 */
export class StartScript {
  readonly #script: string;
  readonly #file: string;
  readonly #given = { ...process.env };
  readonly #known: Command | undefined;
  #isGood = false;

  constructor(script: string, file: string) {
    this.#script = script;
    this.#file = file;
    this.#known = this.#read();
  }

  start(flags: string[]): BrowserProcess {
    if (!this.#known) return new BrowserProcess(this.#script, flags);
    const { program, flags: added, env } = this.#known;
    const browser = new BrowserProcess(program, [...added, ...flags], { ...this.#given, ...env });
    // The next attempt goes through the script.
    void browser.ended.then(() => this.#isGood || rmSync(this.#file, { force: true }));
    return browser;
  }

  /** Told once the browser that was started with these flags has a window. */
  hasStarted(pid: number | undefined, flags: readonly string[]): void {
    this.#isGood = true;
    if (this.#known || !pid || !isScript(this.#script)) return;
    const command = readCommand(pid, flags, this.#given);
    if (!command) return;
    replaceFile(this.#file, JSON.stringify({ version: versionOf(this.#script, command.program), ...command }));
  }

  #read(): Command | undefined {
    try {
      const { version, ...command } = JSON.parse(readFileSync(this.#file, 'utf8')) as Command & { version: string };
      return version === versionOf(this.#script, command.program) ? command : undefined;
    } catch {
      return undefined;
    }
  }
}

function isScript(path: string): boolean {
  if (process.platform !== 'linux' || !path.startsWith('/')) return false;
  const file = openSync(path, 'r');
  try {
    const start = Buffer.alloc(2);
    readSync(file, start);
    return start.toString() === '#!';
  } finally {
    closeSync(file);
  }
}

/** The script has become the browser, whose words are what it added and then ours. */
function readCommand(pid: number, ours: readonly string[], given: NodeJS.ProcessEnv): Command | undefined {
  const read = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8').split('\0').slice(0, -1);
  const program = readlinkSync(`/proc/${pid}/exe`);
  const words = read('cmdline').slice(1);
  const added = words.length - ours.length;
  const isOurs = added >= 0 && ours.every((flag, index) => flag === words[added + index]);
  if (!isOurs || !BROWSER_NAME.test(program)) return undefined;
  const variables = read('environ').flatMap((line): [string, string][] => {
    const [name, value] = [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)];
    if (given[name] === value || SHELL_VARIABLES.has(name)) return [];
    return [[name, SECRET_NAME.test(name) ? NO_KEY : value]];
  });
  return { program, flags: words.slice(0, added), env: Object.fromEntries(variables) };
}

function versionOf(script: string, program: string): string {
  const files = [script, program];
  try {
    files.push(SETTINGS_FOLDER, ...readdirSync(SETTINGS_FOLDER).map((name) => `${SETTINGS_FOLDER}/${name}`));
  } catch {
    // Other systems have none.
  }
  const versions = files.map((path) => `${path} ${statSync(path).size} ${statSync(path).mtimeMs}`);
  const { bavail, bsize } = statfsSync(SHARED_MEMORY.folder);
  const given = process.env['CHROMIUM_FLAGS'] ?? '';
  return [...versions, bavail * bsize < SHARED_MEMORY.bytes, given].join('\n');
}
