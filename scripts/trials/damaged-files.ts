import { execFile } from 'node:child_process';
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { attempt } from '@velto/core/attempt';
import { isRecord } from '@velto/shared/utils/is-record';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';

/** All kinds of stored files are damaged in each way, and their home used for three days. */
export default async function run(): Promise<string[]> {
  const faults = await damageFiles();
  if (faults.length > 0) throw new Error(faults.join('\n'));
  return ['nothing was lost, no denial was switched off, and each damage was named'];
}

const PROGRAM = join(import.meta.dirname, '../lib/programs/use-home.ts');
const DAYS = [0, 1, 2];
const MAIN_FILE = 'config.json';
/** What holds or is listed although its own file is damaged. */
const STAYS = /^(?:denials|automations|chats|canvases|workspaces)/;

const DAMAGES: Record<string, (text: string) => string> = {
  'cut off': (text) => text.slice(0, Math.floor(text.length * 0.6)),
  empty: () => '',
  zeros: (text) => '\0'.repeat(text.length),
  'a comma too many': (text) => text.replace(/[\]}]\s*$/, (end) => `,,${end}`),
  'a value of the wrong kind': withWrongValue,
};

/** In the place of the first list or record that the file holds, or of a message. */
function withWrongValue(text: string): string {
  const stored = attempt(() => JSON.parse(text) as unknown);
  if (Array.isArray(stored)) return JSON.stringify([7, ...(stored as unknown[])]);
  // A chat is worth its messages. What its header counts is counted anew.
  const fields = isRecord(stored) && !('workspaceRootPath' in stored) ? Object.entries(stored) : [];
  const [field] = fields.find(([, value]) => typeof value === 'object') ?? [];
  if (field) return JSON.stringify({ ...(stored as object), [field]: 7 });
  return text.replace(/^(nodes|steps|name):/m, '$1: [').replace(/\n\{.*(?=\n$)/, '\n7');
}

/** What somebody has made. The rest comes with the application, or is only remembered to be quicker. */
const KINDS =
  /^(?:config|preferences)\.json$|^permissions\/default\.json$|^workspaces\/[^/]+\/(?:[\w-]+\.json|(?:labels|statuses)\/config\.json|\w+\/(?:mine|[0-9a-f]{16}|\d{6}-[^/]+)\/[\w.]+\.(?:json|jsonl|yaml)|skills\/mine\/SKILL\.md)$/;

interface Use {
  found: string[];
  named: string[];
}

async function use(home: TestHome, day: number, ...task: string[]): Promise<Use> {
  const args = [PROGRAM, String(day), ...task];
  const { stdout } = await promisify(execFile)(process.execPath, args, { env: home.env, maxBuffer: 2 ** 26 });
  return JSON.parse(stdout.trim().split('\n').at(-1)!) as Use;
}

const listFiles = (home: TestHome): string[] =>
  readdirSync(home.configDir, { recursive: true, encoding: 'utf8' }).filter((name) => KINDS.test(name));

/** Gives what went wrong, for all damages or the one that is named. */
export async function damageFiles(damages = Object.keys(DAMAGES)): Promise<string[]> {
  const home = makeTestHome();
  const original = `${home.path}-original`;
  try {
    const { found } = await use(home, 0, 'fill');
    const files = listFiles(home);
    cpSync(home.path, original, { recursive: true, preserveTimestamps: true });
    const faults: string[] = [];
    for (const damage of damages) {
      // All else hangs on the list of workspaces, which has backups.
      for (const damaged of [files.filter((file) => file === MAIN_FILE), files.filter((file) => file !== MAIN_FILE)]) {
        // The same place: what files said before is remembered by their paths.
        rmSync(home.path, { recursive: true });
        cpSync(original, home.path, { recursive: true, preserveTimestamps: true });
        faults.push(...(await useDamaged(home, found, damaged, damage)).map((fault) => `${damage}: ${fault}`));
      }
    }
    return faults;
  } finally {
    home.dispose();
    rmSync(original, { recursive: true, force: true });
  }
}

async function useDamaged(home: TestHome, before: string[], files: string[], damage: string): Promise<string[]> {
  const texts = files.flatMap((file) => {
    const path = join(home.configDir, file);
    const before = readFileSync(path, 'utf8');
    const text = DAMAGES[damage]!(before);
    writeFileSync(path, text);
    return text === before ? [] : { path, text };
  });
  const uses: Use[] = [];
  for (const day of DAYS) uses.push(await use(home, day));
  const named = new Set(uses.flatMap((one) => one.named));
  const unnamed = texts.filter(({ path }) => !named.has(path)).map(({ path }) => `${path} is not named`);
  const lost = texts.filter(({ path, text }) => text.replaceAll('\0', '') && !holdsText(dirname(path), text));
  const isToStay = (thing: string) => files.includes(MAIN_FILE) || STAYS.test(thing);
  const gone = uses.flatMap(({ found }, day) =>
    before.filter((thing) => isToStay(thing) && !found.includes(thing)).map((thing) => `day ${day} lacks ${thing}`),
  );
  return [...unnamed, ...lost.map(({ path }) => `${path} is lost`), ...gone];
}

const holdsText = (folder: string, text: string): boolean =>
  existsSync(folder) &&
  readdirSync(folder, { withFileTypes: true }).some(
    (entry) => entry.isFile() && readFileSync(join(folder, entry.name), 'utf8').includes(text),
  );
