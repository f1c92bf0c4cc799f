/*
 * Drives the agent as a real child process, with a shell script put where the agent looks for its
 * program. The script writes its arguments and the token it sees to a file beside itself, prints
 * the given events and then runs whatever ending a test adds. Tests compare the events that come
 * out with that file and, for background jobs, with the process that is left.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ensureConfigDir } from '../../config/defaults.ts';
import type { RecoveryMessage } from '../backend/types.ts';
import { readEvents } from '../claude/claude-fixture.ts';
import { CursorAgent } from './cursor-agent.ts';
import { listCursorModels } from './installed-agent.ts';

const binary = join(homedir(), '.local/bin/cursor-agent');
let agent: CursorAgent;

/**
 * Each event becomes one line of JSON. The quoted END keeps the shell from expanding anything in
 * them, while the ending is shell code that runs after they are printed.
 */
function install(events: unknown[], ending = '') {
  const lines = events.map((event) => JSON.stringify(event)).join('\n');
  const script = `#!/bin/sh\nprintf '%s\\n' "$@" "token=$VELTO_SERVER_TOKEN" > "$0.args"\ncat <<'END'\n${lines}\nEND\n${ending}`;
  writeFileSync(binary, script, { mode: 0o755 });
}
/**
 * One argument to a line, then the token; the last line break leaves an empty string at the end.
 * Each run overwrites the file, so this shows the latest one.
 */
const args = () => readFileSync(`${binary}.args`, 'utf8').split('\n');

let said: RecoveryMessage[];

beforeEach(() => {
  said = [];
  vi.stubEnv('VELTO_SERVER_TOKEN', 'secret');
  ensureConfigDir();
  mkdirSync(dirname(binary), { recursive: true });
  agent = new CursorAgent({
    workspace: { id: 'ws', name: 'Test', slug: 'test', rootPath: homedir(), createdAt: 0 },
    session: { id: 'cursor-session', permissionMode: 'safe' },
    isHeadless: true,
    // Reads the variable when called, so a test can still assign its messages after the agent is
    // made.
    getRecoveryMessages: () => said,
  });
});
afterEach(() => {
  // Comes first, so that a run left over from the test is stopped before its script is removed.
  agent.destroy();
  rmSync(binary);
});

// The second "ha" equals the passage so far and is held back until " ha" shows that it was a
// piece. "haha ha" then equals the whole passage, and the result that follows drops it. "nonsense"
// is valid JSON but no object, so it is skipped.
test('a turn is translated, and the next resumes its conversation', async () => {
  const call = { type: 'tool_call', call_id: 'c1\nmore' };
  install([
    { type: 'system', session_id: 'conversation' },
    'nonsense',
    { type: 'assistant', message: { content: [{ text: 'Let me see.' }] } },
    { ...call, subtype: 'started', tool_call: { shellToolCall: { args: { command: 'ls' } } } },
    { ...call, subtype: 'completed', tool_call: { shellToolCall: { result: { error: 'refused' } } } },
    ...['ha', 'ha', ' ha', 'haha ha'].map((text) => ({ type: 'assistant', message: { content: [{ text }] } })),
    { type: 'result', usage: { inputTokens: 3 } },
  ]);
  expect(await readEvents(agent.chat('--force'))).toMatchObject([
    { type: 'text_delta', text: 'Let me see.' },
    { type: 'text_complete', text: 'Let me see.', isIntermediate: true },
    { type: 'tool_start', toolName: 'Bash', toolUseId: 'c1' },
    { type: 'tool_result', isError: true, result: 'refused' },
    ...['ha', 'ha', ' ha'].map((text) => ({ type: 'text_delta', text })),
    { type: 'text_complete', text: 'haha ha' },
    { type: 'complete', usage: { inputTokens: 3, outputTokens: 0 } },
  ]);
  // The leading space keeps the message from being read as a flag, and the empty token shows that
  // the server's secret did not reach the program.
  expect(args()).toEqual(expect.arrayContaining([' --force', 'plan', 'token=']));
  await readEvents(agent.chat('Again'));
  expect(args().join(' ')).toContain('--resume conversation');
});

test('after a restart it is told the end of a long chat, and which files are attached', async () => {
  install([{ type: 'result', result: 'Seen' }]);
  // Together more than 250,000 characters, beyond the 128 KiB that Linux allows for one argument,
  // so the chat can't be passed on whole.
  said = Array.from({ length: 300 }, (_, index) => ({ type: 'user', content: `Word ${index} `.repeat(99) }));
  const attachments = [{ type: 'image', name: 'heron.png', storedPath: '/stored/heron.png' }];
  expect(await readEvents(agent.chat('Look', attachments))).toMatchObject([{ text: 'Seen' }, { type: 'complete' }]);
  expect(args().join('\n')).toMatch(/Word 299[^]*heron\.png\]\n\[Stored at: \/stored\/heron\.png\]\n\nLook/);
});

// The cases are a complaint on stderr, an exit code without one, and a message of 2.5 million
// characters with which the program can't even be started. The title uses the index to keep that
// text out of it.
test.each([
  ['Hello', 'echo Not signed in >&2; exit 1', 'Not signed in'],
  ['Hello', 'exit 2', 'The Cursor agent exited with code 2.'],
  ['long '.repeat(500_000), '', 'The message is too long for the Cursor agent.'],
])('a failure is one error (%#)', async (text, ending, message) => {
  install([], ending);
  expect(await readEvents(agent.chat(text))).toMatchObject([{ type: 'error', message }, { type: 'complete' }]);
});

// The notice belongs to the agent, not to the turn, so the second chat starts directly with its
// answer.
test('in Ask mode it says once that it will not ask', async () => {
  install([{ type: 'result', result: 'Done' }]);
  agent.setPermissionMode('ask');
  const answer = ['text_complete', 'complete'];
  const events = [...(await readEvents(agent.chat('Change it'))), ...(await readEvents(agent.chat('Again')))];
  expect(events.map(({ type }) => type)).toEqual(['info', ...answer, ...answer]);
});

test('it works in no other folder than the chosen one', async () => {
  install([]);
  agent.updateWorkingDirectory('/on/a/drive');
  expect((await readEvents(agent.chat('Clean up')))[0]).toMatchObject({ message: 'Directory not found: /on/a/drive' });
});

test('a stop ends the turn without another event, and the command that ran', async () => {
  const text = { type: 'assistant', message: { content: [{ text: 'Hm' }] } };
  // The job's number is written before the text is printed, so it can be read once the first event
  // has arrived. The wait keeps the shell alive until it is stopped.
  install([], `sleep 600 & echo $! > "$0.job"; echo '${JSON.stringify(text)}'; wait`);
  expect(await readEvents(agent.chat('Think'), () => agent.forceAbort())).toHaveLength(1);
  const job = Number(readFileSync(`${binary}.job`, 'utf8'));
  // Signal 0 only asks whether the process exists. The job is hung up after the shell has exited,
  // hence the repeated tries.
  await vi.waitFor(() => expect(() => process.kill(job, 0)).toThrow('ESRCH'));
});

test('an answer ends its turn, though the program stays, and leaves running what that has started', async () => {
  install([], `sleep 600 & echo $! > "$0.job"; echo '{"type":"result"}'; wait`);
  // setImmediate stays real, since the test needs it to run the timers a moment later.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // The agent asks the run to leave only after it has passed on the complete event. Running the
  // timers at once would come before that timer exists.
  await readEvents(agent.chat('Start it'), ({ type }) => type === 'complete' && setImmediate(vi.runAllTimers));
  // The signal succeeds only if the job still lives, and it also cleans the job up.
  expect(process.kill(Number(readFileSync(`${binary}.job`, 'utf8')), 'SIGKILL')).toBe(true);
});

test('the program lists its models in the same environment', async () => {
  install([]);
  await listCursorModels([binary]);
  expect(args()).toEqual(['--list-models', 'token=', '']);
});

test('a single question gets the result', async () => {
  install([{ result: 'A title' }]);
  expect(await agent.runMiniCompletion('Name it')).toBe('A title');
});

// The query runs up to its first await before it returns its promise, so the limit on silence is
// already set when the timers are run. The exec makes the sleep itself the child that gets killed.
test('a program that freezes is given up', async () => {
  install([], 'exec sleep 600');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const title = agent.runMiniCompletion('Name it');
  vi.runAllTimers();
  await expect(title).rejects.toThrow('The Cursor agent stopped responding.');
});
