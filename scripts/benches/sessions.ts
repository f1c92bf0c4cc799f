/*
 * Compares the session storage with plain file access: listing many short sessions, loading one
 * long session, and adding a message to it. All files lie in a temporary folder that is removed
 * even after a failure. The listing is measured before the long session is written, so that one
 * isn't among the listed files. Times are the best of five synchronous passes, and each read is
 * reported as a multiple of its baseline.
 */
import { closeSync, mkdtempSync, openSync, readFileSync, readSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { readSessionJsonl, writeSessionJsonl } from '@velto/shared/sessions/format/jsonl';
import { ensureSessionDir, getSessionFilePath } from '@velto/shared/sessions/paths';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import { listSessions } from '@velto/shared/sessions/storage';
import { DEFAULT_TOKEN_USAGE, type StoredMessage, type StoredSession } from '@velto/shared/sessions/types';

const SESSIONS = 10_000;
const MESSAGES = 5000;
const HEADER_BYTES = 8192;

/** Each figure stands beside a raw baseline of the same run, so that it means the same on any machine. */
export default async function run(): Promise<string[]> {
  const root = mkdtempSync(join(tmpdir(), 'velto-bench-'));
  try {
    return [await benchListing(root), ...(await benchLongSession(root))];
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

async function benchListing(root: string): Promise<string> {
  for (let i = 0; i < SESSIONS; i++) {
    const id = `260101-bench-${i}`;
    ensureSessionDir(root, id);
    await writeSessionJsonl(getSessionFilePath(root, id), makeSession(root, id, makeMessages(3)));
  }
  // This listing isn't timed; it gives the baseline the paths of the listed sessions, worked out
  // beforehand.
  const files = listSessions(root).map(({ id }) => getSessionFilePath(root, id));
  // One buffer serves all files. What a longer file left behind its successor's end doesn't
  // matter, as only the text up to the first newline is decoded.
  const buffer = Buffer.alloc(HEADER_BYTES);
  const bare = best(() => {
    for (const path of files) {
      const file = openSync(path, 'r');
      readSync(file, buffer, 0, HEADER_BYTES, 0);
      buffer.toString('utf8', 0, buffer.indexOf('\n'));
      closeSync(file);
    }
  });
  const listing = best(() => listSessions(root));
  return compare(`list ${SESSIONS} sessions`, listing, 'a bare read of their first lines', bare);
}

async function benchLongSession(root: string): Promise<string[]> {
  const id = '260101-long';
  ensureSessionDir(root, id);
  const file = getSessionFilePath(root, id);
  const session = makeSession(root, id, makeMessages(MESSAGES));
  await writeSessionJsonl(file, session);
  // The least that any loader of this format must do: read the text and parse it line by line. The
  // empty string after a final newline is skipped, since JSON.parse would throw on it.
  const parsing = best(() => {
    for (const line of readFileSync(file, 'utf8').split('\n')) if (line) JSON.parse(line);
  });
  const loading = best(() => readSessionJsonl(file));

  // Taken before the message is added, so the report shows the file as it was.
  const size = statSync(file).size;
  const before = readWrittenBytes();
  const started = performance.now();
  // The new message has index 5000, right after the last one at 4999. As 5000 leaves 2 when
  // divided by 3, it is a tool call with its long output.
  sessionPersistenceQueue.enqueue({ ...session, messages: [...session.messages, makeMessage(MESSAGES)] });
  // The time has to include the writing, so the queue is flushed rather than left to its own pace.
  await sessionPersistenceQueue.flush(id);
  const elapsed = performance.now() - started;
  // The counter belongs to the whole process, so only the difference counts. Where that is 0, the
  // report falls back to the size of the file after the write.
  const written = readWrittenBytes() - before;
  return [
    compare(`load a session of ${MESSAGES} messages`, loading, 'parsing its lines', parsing),
    `one more message in it: ${written || statSync(file).size} bytes written in ${elapsed.toFixed(1)} ms, the file has ${size}`,
  ];
}

/** What this process gave the system to write; 0 where the system doesn't tell. */
function readWrittenBytes(): number {
  // The file exists on Linux only; elsewhere reading it throws and the result is 0, as it is when
  // the line isn't found.
  try {
    return Number(/^wchar: (\d+)/m.exec(readFileSync('/proc/self/io', 'utf8'))?.[1] ?? 0);
  } catch {
    return 0;
  }
}

/**
 * Takes the shortest of five passes, because other work on the machine can only lengthen one. The
 * operation must be synchronous: a promise it returned would not be awaited.
 */
function best(operation: () => unknown): number {
  const times = Array.from({ length: 5 }, () => {
    const started = performance.now();
    operation();
    return performance.now() - started;
  });
  return Math.min(...times);
}

/**
 * Times of 30 and 20 ms give "30.0 ms, 1.50 times" the baseline "(20.0 ms)".
 */
function compare(what: string, time: number, baseline: string, bare: number): string {
  return `${what}: ${time.toFixed(1)} ms, ${(time / bare).toFixed(2)} times ${baseline} (${bare.toFixed(1)} ms)`;
}

function makeSession(root: string, id: string, messages: StoredMessage[]): StoredSession {
  return {
    id,
    workspaceRootPath: root,
    sdkCwd: join(root, 'sessions', id),
    createdAt: 1,
    lastUsedAt: 1,
    name: `Bench ${id}`,
    sessionStatus: 'todo',
    labels: ['bug', 'priority::2'],
    permissionMode: 'ask',
    messages,
    tokenUsage: { ...DEFAULT_TOKEN_USAGE },
  };
}

/**
 * A length of 3 gives one message of each type: user, assistant, tool.
 */
const makeMessages = (length: number): StoredMessage[] => Array.from({ length }, (_, index) => makeMessage(index));

/** Every third one a tool call with a page of output. */
function makeMessage(index: number): StoredMessage {
  const id = `msg-${1_700_000_000_000 + index}-bench`;
  const timestamp = 1_700_000_000_000 + index;
  if (index % 3 !== 2) {
    return { id, type: index % 3 ? 'assistant' : 'user', content: 'Some words of a talk. '.repeat(12), timestamp };
  }
  // The quotes and line ends must be escaped in JSON, so parsing has more to do here than copy
  // plain text.
  const toolResult = 'A line of output, "quoted" and indented\n'.repeat(40);
  return {
    id,
    type: 'tool',
    content: 'Running Bash...',
    timestamp,
    toolName: 'Bash',
    toolStatus: 'completed',
    toolResult,
  };
}
