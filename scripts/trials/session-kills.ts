/*
 * Kills a child program at random moments while it saves sessions, then reads the files back to
 * see that no message it reported as saved is lost. Up to four lanes share one countdown of kills,
 * and each lane keeps its own home and its own tally of reported counts, so a check also covers
 * what earlier kills in that lane left behind. A second trial lets two processes change different
 * fields of one session header and compares the final values. Faults are thrown as errors, so a
 * normal return means that the checks held.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { getSessionFilePath } from '@velto/shared/sessions/paths';
import { createSession, listSessions, loadSession } from '@velto/shared/sessions/storage';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';

const WRITER = join(import.meta.dirname, '../lib/programs/write-sessions.ts');
const CHANGER = join(import.meta.dirname, '../lib/programs/change-session.ts');
const SESSIONS = 20;
const LANES = 4;
/**
 * Matches the end of a report such as `trial-3 12`. The line break has to be there, so a chunk
 * that stops inside the number does not match yet.
 */
const SAVED_LINE = / \d+\n/;

/** Kills a program 200 times while it writes 20 sessions at once; what it called saved must be there. */
export default async function run(): Promise<string[]> {
  const messages = await killWhileWriting(200);
  await changeFromTwoProcesses(200);
  return [
    `200 kills: ${messages} messages were called saved, all are there, and every file reads back`,
    'two processes changed different fields of one header 200 times each, and both kept their last change',
  ];
}

/** Gives the number of messages that the program called saved. */
export async function killWhileWriting(kills: number): Promise<number> {
  let remaining = kills;
  let messages = 0;
  const lane = async () => {
    const home = makeTestHome();
    const root = join(home.path, 'workspace');
    const saved = new Map<string, number>();
    try {
      // The test and the countdown happen with no `await` between them, so two lanes cannot take
      // the same kill. With 5 kills the body sees 4, 3, 2, 1 and 0.
      while (remaining-- > 0) {
        // On a busy machine every early kill may come before the first message.
        await writeUntilKilled(home, root, saved, remaining % 2 === 0 ? SAVED_LINE : /writing/);
        checkSessions(root, saved);
      }
      // A count stands for the whole session so far, so it is added once at the end of the lane
      // and not after each kill.
      for (const count of saved.values()) messages += count;
    } finally {
      home.dispose();
    }
  };
  await Promise.all(Array.from({ length: Math.min(LANES, kills) }, lane));
  return messages;
}

export async function changeFromTwoProcesses(times: number): Promise<void> {
  const home = makeTestHome();
  try {
    const root = join(home.path, 'workspace');
    const { id } = await createSession(root);
    const fields = ['name', 'projectId'] as const;
    await Promise.all(fields.map((field) => runToEnd(home, CHANGER, [root, id, field, String(times)])));
    const session = loadSession(root, id)!;
    for (const field of fields) {
      // With 10 times, `name` has to end as `name-10`. An older value means that one process wrote
      // its stale copy over the other's change.
      if (session[field] !== `${field}-${times}`)
        throw new Error(`The last change of ${field} is lost: ${session[field]}`);
    }
  } finally {
    home.dispose();
  }
}

async function writeUntilKilled(
  home: TestHome,
  root: string,
  saved: Map<string, number>,
  after: RegExp,
): Promise<void> {
  const writer = spawn(process.execPath, [WRITER, root], { env: home.env, stdio: ['ignore', 'pipe', 'inherit'] });
  // Listens before anything is awaited, so that an early end is not missed. The same promise
  // serves the race and the wait after the kill.
  const closed = once(writer, 'close');
  let output = '';
  writer.stdout.setEncoding('utf8').on('data', (text: string) => (output += text));
  const begun = new Promise<void>((resolve) => writer.stdout.on('data', () => after.test(output) && resolve()));
  // A program that closes without the expected output ends this wait too, and the check of the
  // signal below then throws.
  await Promise.race([begun, closed]);
  // Up to 300 ms more lets the kills fall at different points of the writing.
  await sleep(Math.random() * 300);
  writer.kill('SIGKILL');
  const [, signal] = (await closed) as [number | null, string | null];
  if (signal !== 'SIGKILL') throw new Error('The program ended before it was killed');
  // A later report replaces an earlier one for the same id: after `trial-3 4` and `trial-3 5` the
  // map holds 5.
  for (const [, id, count] of output.matchAll(/^(\S+) (\d+)$/gm)) saved.set(id!, Number(count));
}

/**
 * A file may hold more messages than were reported, because the kill can fall between a save and
 * its report, but never fewer. The timestamps have to run 0, 1, 2 and so on, which shows a gap, a
 * double or a wrong order.
 */
function checkSessions(root: string, saved: ReadonlyMap<string, number>): void {
  const listed = new Set(listSessions(root).map(({ id }) => id));
  for (let index = 0; index < SESSIONS; index++) {
    const id = `trial-${index}`;
    const count = saved.get(id);
    // Killed before its first save had ended.
    if (count === undefined && !listed.has(id)) continue;
    if (!listed.has(id)) throw new Error(`${id} is missing from the list`);
    // The first line is the header and holds no message. A line that was cut off makes
    // `JSON.parse` throw, which fails the trial as well.
    const lines = readFileSync(getSessionFilePath(root, id), 'utf8').trimEnd().split('\n').slice(1);
    const numbers = lines.map((line) => (JSON.parse(line) as { timestamp: number }).timestamp);
    const isWhole = numbers.every((number, position) => number === position);
    if (!isWhole || numbers.length < (count ?? 0)) {
      throw new Error(`${id} holds ${numbers.length} messages, ${count} were called saved`);
    }
  }
}

async function runToEnd(home: TestHome, program: string, args: string[]): Promise<void> {
  const child = spawn(process.execPath, [program, ...args], { env: home.env, stdio: ['ignore', 'inherit', 'inherit'] });
  const [code] = (await once(child, 'exit')) as [number | null];
  // A child that was ended by a signal gives `null`, which counts as a failure too.
  if (code !== 0) throw new Error(`${program} ended with ${code}`);
}
