/*
 * Compares an answer that passes through the session engine with the same events read directly,
 * then starts a second engine on a home with 10,000 stored sessions. `streamAnswer` plays the
 * agent in both parts, so the difference between the two medians is what the engine adds. The
 * first engine is closed before the sessions are written. The second stays open while the heap is
 * read and the list is asked for.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { makeTestHome } from '@velto/test-kit/test-home';

const CHARACTERS = 20_000;
/** About what a model streams at a time. */
const PIECE = 'word';
const ROUNDS = 30;
const SESSIONS = 10_000;

/** What the session engine adds to an agent's own work, and what many sessions cost while they rest. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    // Loaded only now, since the configuration folder is fixed at the first import.
    const { startEngine } = await import('@velto/server-core/sessions/engine-fixture');
    const { getWorkspaces } = await import('@velto/shared/config/workspaces');
    const engine = await startEngine(streamAnswer);
    const [workspace] = getWorkspaces();
    const direct = await median(readDirectly);
    const { id } = await engine.manager.createSession(engine.workspaceId);
    const through = await median(async () => {
      await engine.ask(id, 'Tell me more');
      // Without this the pushes of all 30 rounds would pile up in the array while later rounds are
      // timed.
      engine.pushes.length = 0;
    });
    await engine.close();

    writeSessions(workspace!.rootPath);
    const before = memory();
    const startedAt = performance.now();
    const full = await startEngine(streamAnswer);
    const start = performance.now() - startedAt;
    // The heap is read before the list is made, so the list's own memory stays out. A growth of
    // 20,480,000 bytes over 10,000 sessions gives 2.0 KB for each.
    const kilobytes = (memory() - before) / SESSIONS / 1024;
    const listedAt = performance.now();
    const { length } = full.manager.getSessions();
    const list = performance.now() - listedAt;
    await full.close();
    // Figures for fewer sessions would look too good. More are allowed, since the one created for
    // the first part may be found as well.
    if (length < SESSIONS) throw new Error(`Only ${length} sessions were found`);
    return [
      `answer of ${CHARACTERS} characters: ${(through - direct).toFixed(1)} ms on top of ${direct.toFixed(1)} ms for reading the agent's events directly`,
      `start with ${SESSIONS} sessions on disk: ${start.toFixed(0)} ms; their list: ${list.toFixed(0)} ms`,
      `memory for each idle session: ${kilobytes.toFixed(1)} KB`,
    ];
  } finally {
    home.dispose();
  }
}

async function* streamAnswer(): AsyncGenerator<AgentEvent> {
  // This gives 5,000 pieces of four characters. The total has to be a multiple of the piece's
  // length, or the last piece runs over and `readDirectly` throws.
  for (let sent = 0; sent < CHARACTERS; sent += PIECE.length) yield { type: 'text_delta', text: PIECE, turnId: 'turn' };
  yield { type: 'text_complete', text: PIECE.repeat(CHARACTERS / PIECE.length), turnId: 'turn' };
  yield { type: 'complete' };
}

async function readDirectly(): Promise<void> {
  let text = '';
  for await (const event of streamAnswer()) if (event.type === 'text_delta') text += event.text;
  if (text.length !== CHARACTERS) throw new Error('The answer is not whole');
}

async function median(work: () => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[ROUNDS / 2] ?? 0;
}

function memory(): number {
  // Node does not expose the collector by default; once the flag is set, a new context has a `gc`
  // function. Collecting first keeps garbage out of the figure.
  setFlagsFromString('--expose-gc');
  (runInNewContext('gc') as () => void)();
  return process.memoryUsage().heapUsed;
}

function writeSessions(root: string): void {
  for (let index = 0; index < SESSIONS; index++) {
    const id = `260101-bench-${index}`;
    const folder = join(root, 'sessions', id);
    mkdirSync(folder, { recursive: true });
    const header = {
      id,
      name: `Session ${index}`,
      createdAt: index,
      lastUsedAt: index,
      messageCount: 1,
      preview: 'Hello',
    };
    const message = { id: 'msg-1', type: 'user', content: 'Hello', timestamp: index };
    // Each line is one JSON object: the header first, then the single message that it counts.
    writeFileSync(join(folder, 'session.jsonl'), `${JSON.stringify(header)}\n${JSON.stringify(message)}\n`);
  }
}
