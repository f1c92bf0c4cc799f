/*
 * Runs the real SDK and executable against a scripted model server and checks that each kind of
 * failure ends a turn properly and leaves the conversation usable. The usual course is to script
 * the server's replies, run a turn, compare the events that came back, and often look at the last
 * request to see what the model was told. One fixture serves all tests, so they are kept apart by
 * session ids. Some tests also change the executable, its stored transcripts or its environment,
 * and put back what later tests would stumble over.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import type { AgentEvent } from '../backend/types.ts';
import type { ClaudeAgent } from './claude-agent.ts';
import { lastConversation, ofType, runTurn, startClaudeFixture, type ClaudeFixture } from './claude-fixture.ts';
import { getPathToClaudeCodeExecutable, setPathToClaudeCodeExecutable } from './options.ts';
import { endOfLastProcess } from './process/ending-processes.ts';

let claude: ClaudeFixture;
beforeAll(async () => {
  claude = await startClaudeFixture();
});
afterAll(() => claude.dispose());

/** The kinds of the turn's ends and failures, each of which may stand there only once. */
const outcome = (events: AgentEvent[]) =>
  events.flatMap((event) => {
    // A typed error is listed by its code, so a turn that hit a rate limit gives ['rate_limited',
    // 'complete']. A second failure event would make the list longer and fail the exact
    // comparisons below.
    if (event.type === 'typed_error') return [event.error.code];
    return event.type === 'error' || event.type === 'complete' ? [event.type] : [];
  });

const answerOf = (events: AgentEvent[]) => ofType(events, 'text_complete').map(({ text }) => text);

describe('a failed call of the model ends the turn once, and the next message works', () => {
  let agent: ClaudeAgent;
  // The agent is made in a hook because the body of a describe runs while tests are collected,
  // before the fixture has started. All rows share it, so each failure must also leave it fit for
  // the next one.
  beforeAll(() => {
    agent = claude.createAgent({}, { id: 'failures' });
  });

  // The last column is a piece of text that must survive in originalError. Where a row scripts no
  // message of its own, as with the 500, the status serves as the evidence.
  it.each<[string, ScriptedTurn, string, string]>([
    ['400', { status: 400, errorMessage: 'messages: something is wrong' }, 'invalid_request', 'something is wrong'],
    [
      '400, too long',
      { status: 400, errorMessage: 'prompt is too long: 9 > 8 maximum' },
      'invalid_request',
      'too long',
    ],
    ['401', { status: 401, errorMessage: 'invalid x-api-key' }, 'invalid_api_key', 'Invalid API key'],
    ['403', { status: 403, errorMessage: 'not for you' }, 'invalid_api_key', 'not for you'],
    ['429', { status: 429, errorMessage: 'slow down' }, 'rate_limited', 'slow down'],
    ['429 with a time', { status: 429, headers: { 'retry-after': '1' } }, 'rate_limited', '429'],
    ['500', { status: 500 }, 'provider_error', '500'],
    ['529', { status: 529, errorMessage: 'Overloaded' }, 'provider_error', 'Overloaded'],
    ['a cut stream', { text: 'This will be cut off somewhere', cutAfter: 4 }, 'network_error', 'ECONNRESET'],
  ])('%s', async (name, turn, code, evidence) => {
    // Every call, since the executable mends some requests and tries again.
    claude.fake.respond(() => turn);
    const events = await runTurn(agent, `Fail with ${name}`);
    // The failure stands for every call until it is replaced, so this must come before the second
    // turn. The row's name in the text keeps an answer from an earlier row from passing as this
    // one's.
    claude.fake.respond(() => ({ text: `After ${name}` }));
    expect(outcome(events)).toEqual([code, 'complete']);
    expect(ofType(events, 'typed_error')[0]?.error.originalError).toContain(evidence);
    expect(answerOf(await runTurn(agent, 'Again'))).toEqual([`After ${name}`]);
  });
});

it('says that a message was declined, and that the model no longer knows it', async () => {
  const agent = claude.createAgent({}, { id: 'declined' });
  // One message uses up both refusals: the turn shows "First" and "Second", yet only a single
  // typed error.
  claude.fake.script({ text: 'First', stopReason: 'refusal' }, { text: 'Second', stopReason: 'refusal' });
  const events = await runTurn(agent, 'Something harmless');
  expect(ofType(events, 'info')).toMatchObject([{ message: expect.stringContaining('stopped the response') }]);
  expect(answerOf(events)).toEqual(['First', 'Second']);
  expect(ofType(events, 'typed_error')).toMatchObject([{ error: { title: 'Message Declined' } }]);
  // Leaves room for exactly one event after the failure.
  expect(events.findIndex(({ type }) => type === 'typed_error')).toBe(events.length - 2);
  const next = await runTurn(agent, 'And now?');
  expect(ofType(next, 'info')).toMatchObject([
    { level: 'warning', message: expect.stringContaining('no longer sees') },
  ]);
});

it('tells the session of the model that goes on for one which has declined a message', async () => {
  const agent = claude.createAgent({ model: 'claude-fable-5' }, { id: 'replaced' });
  const told: unknown[] = [];
  agent.onBackgroundEvent = (event) => told.push(event);
  // The same refusal is scripted twice, so "Instead" is the answer to the third call, the one that
  // another model gets.
  const declined = { text: 'No', stopReason: 'refusal', refusedFor: 'cyber' };
  claude.fake.script(declined, declined, { text: 'Instead' });
  expect(answerOf(await runTurn(agent, 'Is this safe?')).at(-1)).toBe('Instead');
  // The new model is read from the request instead of being named, so the test holds whichever
  // model takes over.
  const { model } = claude.fake.requests.at(-1)!.body;
  expect(model).not.toBe('claude-fable-5');
  expect(told).toContainEqual({ type: 'model_changed', model });
});

it("says when the limit of the user's plan resets", async () => {
  // These win over the fixture's own key, because createAgent spreads the given envOverrides last.
  // The address of the fake server stays as the fixture set it.
  const envOverrides = { ANTHROPIC_API_KEY: '', CLAUDE_CODE_OAUTH_TOKEN: 'test-token' };
  const agent = claude.createAgent({ envOverrides }, { id: 'limited' });
  const unified = { status: 'rejected', reset: '1900000000', 'representative-claim': 'five_hour' };
  // Puts the common prefix before each name: "status" becomes
  // "anthropic-ratelimit-unified-status".
  const named = Object.entries(unified).map(([name, value]) => [`anthropic-ratelimit-unified-${name}`, value]);
  claude.fake.script({ status: 429, headers: Object.fromEntries(named) });
  const [failure] = ofType(await runTurn(agent, 'Go on'), 'typed_error');
  expect(failure?.error.message).toMatch(/limit.*resets/);
});

describe('an executable that', () => {
  const original = getPathToClaudeCodeExecutable();
  // A function, because claude.root is not known until the fixture has started.
  const script = () => join(claude.root, 'claude');
  // Puts the real path back even when an assertion fails, since the path is shared by every agent
  // in this process.
  afterEach(() => setPathToClaudeCodeExecutable(original as string));

  it.each([
    ['is missing', undefined, 'sdk_binary_missing'],
    ['dies at its start', '#!/bin/sh\necho "cannot load libfoo" >&2\nexit 3\n', 'service_error'],
    ['ends without a word', '#!/bin/sh\nexit 0\n', 'unknown_error'],
  ])('%s', async (name, text, code) => {
    // Clears away the script of an earlier row, so that "is missing" holds in whatever order the
    // rows run.
    rmSync(script(), { force: true });
    if (text) writeFileSync(script(), text);
    // A newly written file has no right to be executed. Without this the start would fail for that
    // reason and not for the one in the table.
    if (text) chmodSync(script(), 0o755);
    setPathToClaudeCodeExecutable(script());
    const agent = claude.createAgent({}, { id: 'dying' });
    const events = await runTurn(agent, 'Hello');
    expect(outcome(events)).toEqual([code, 'complete']);
    // What the dying process wrote to stderr must reach the events, whichever field carries it.
    if (text?.includes('libfoo')) expect(JSON.stringify(events)).toContain('cannot load libfoo');

    // The same agent must recover, so it has to take up the restored path for its next turn and
    // not hold on to the one that failed.
    setPathToClaudeCodeExecutable(original as string);
    claude.fake.script({ text: 'Back again' });
    expect(answerOf(await runTurn(agent, `After one that ${name}`))).toEqual(['Back again']);
    agent.destroy();
  });
});

it('names the folder of a workspace whose drive is away', async () => {
  // This folder is never made; the fixture creates only its root and the folders of sessions below
  // it.
  const rootPath = join(claude.root, 'drive');
  const workspace = { id: 'away', name: 'Away', slug: 'away', rootPath, createdAt: 0 };
  const agent = claude.createAgent({ workspace }, { id: 'away', workingDirectory: rootPath, sdkCwd: rootPath });
  const [failure] = ofType(await runTurn(agent, 'Hello'), 'typed_error');
  expect(failure?.error.message).toBe(`The folder of the workspace cannot be reached: ${rootPath}`);
});

it('goes on when the process is killed in the middle of an answer', async () => {
  const agent = claude.createAgent({}, { id: 'killed' });
  // $PPID is the parent of the shell, so the command kills the process that ran the tool. That
  // process never fetches the second reply, which is why "Alive" is still there for the next turn.
  claude.fake.script({ tools: [{ name: 'Bash', input: { command: 'kill -9 $PPID' } }] }, { text: 'Alive' });
  // A new session asks before it runs a command, so the kill needs this consent.
  agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, true);
  const events = await runTurn(agent, 'Kill yourself');
  // Which code is reported is left open; what counts is that there is one failure and then the
  // end.
  expect(outcome(events)).toEqual([expect.any(String), 'complete']);
  expect(answerOf(await runTurn(agent, 'Still there?'))).toEqual(['Alive']);
  expect(lastConversation(claude.fake)).toContain('user: Kill yourself');
});

it('remembers a conversation that has rested for months, although the executable clears away old ones', async () => {
  const folder = join(homedir(), '.claude');
  const cleared = join(folder, '.last-cleanup');
  let sdkSessionId = '';
  const onSdkSessionIdUpdate = (id: string) => void (sdkSessionId = id);
  const rested = claude.createAgent({ onSdkSessionIdUpdate }, { id: 'rested' });
  await runTurn(rested, 'My dog is called Rex.');
  rested.destroy();
  // The process may still write to its transcript after destroy, which would make the file look
  // new again.
  await endOfLastProcess(sdkSessionId);
  const monthsAgo = new Date(Date.now() - 100 * 24 * 3_600_000);
  // Sets the times of all transcripts back by 100 days. The fixture refuses to start outside a
  // temporary home, so these are not the user's own.
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    if (name.endsWith('.jsonl')) utimesSync(join(folder, name), monthsAgo, monthsAgo);
  }
  // With the marker gone, its return shows that the clearing has run, and the test can wait for
  // that.
  rmSync(cleared, { force: true });
  const other = claude.createAgent({}, { id: 'other' });
  await runTurn(other, 'Hello');
  // The executable takes its time with this.
  await expect.poll(() => existsSync(cleared), { timeout: 90_000 }).toBe(true);
  // The id is passed by hand because the test's own onSdkSessionIdUpdate replaced the one by which
  // the fixture remembers ids.
  await runTurn(claude.createAgent({}, { id: 'rested', sdkSessionId }), 'What is his name?');
  expect(lastConversation(claude.fake)).toContain('user: My dog is called Rex.');
});

/** Leaves only what was written once the drive had room again. */
async function storeWithGap(): Promise<string> {
  let sdkSessionId = '';
  const agent = claude.createAgent({ onSdkSessionIdUpdate: (id) => void (sdkSessionId = id) }, { id: 'gap' });
  await runTurn(agent, 'My dog is called Rex.');
  // The second turn gives the cut something to keep, while the first one is what gets lost.
  await runTurn(agent, 'He barks.');
  agent.destroy();
  await endOfLastProcess(sdkSessionId);
  const projects = join(homedir(), '.claude/projects');
  const name = readdirSync(projects, { recursive: true, encoding: 'utf8' }).find((path) => path.includes(sdkSessionId));
  const lines = readFileSync(join(projects, name!), 'utf8').split('\n');
  // The transcript holds one record to a line, so a cut between lines leaves the remaining records
  // whole. The first line kept is the user's second message.
  const start = lines.findIndex((line) => line.includes('"type":"user"') && line.includes('He barks.'));
  writeFileSync(join(projects, name!), lines.slice(start).join('\n'));
  return sdkSessionId;
}

// Each row gives a function, since the second needs the running fixture to write a transcript. The
// first row's id belongs to no stored conversation at all.
it.each<[string, () => string | Promise<string>]>([
  ['has lost', () => '00000000-0000-4000-8000-000000000000'],
  ['could write down only in part', storeWithGap],
])('tells the model of a conversation that the SDK %s', async (_what, store) => {
  const onSdkSessionIdCleared = vi.fn();
  // The history ends with the very question that the turn is about to ask, as it would if the
  // session had saved it already.
  const getRecoveryMessages = () => [
    { type: 'user' as const, content: 'My dog is called Rex.' },
    { type: 'assistant' as const, content: 'A fine name.' },
    { type: 'user' as const, content: 'What is his name?' },
  ];
  const sdkSessionId = await store();
  const agent = claude.createAgent({ getRecoveryMessages, onSdkSessionIdCleared }, { id: 'lost', sdkSessionId });
  claude.fake.script({ text: 'Rex.' });
  const events = await runTurn(agent, 'What is his name?');
  expect(outcome(events)).toEqual(['complete']);
  expect(answerOf(events)).toEqual(['Rex.']);
  expect(onSdkSessionIdCleared).toHaveBeenCalledOnce();
  const asked = JSON.stringify(claude.fake.requests.at(-1)?.body.messages);
  expect(asked).toContain('My dog is called Rex.');
  // Two pieces mean that the question occurs exactly once, although it is both in the history and
  // in the new message.
  expect(asked.split('What is his name?')).toHaveLength(2);
});

it('asks no other address than that of its connection', async () => {
  const asked: string[] = [];
  const proxy = createServer((request, response) => {
    asked.push(`${request.method} ${request.url}`);
    response.writeHead(502).end();
  });
  // Plain HTTP reaches the handler above, while HTTPS through a proxy begins with CONNECT, which
  // Node reports as an event of its own. Both are needed to notice every attempt.
  proxy.on('connect', (request, socket) => {
    asked.push(`CONNECT ${request.url}`);
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  // Port 0 lets the system choose a free port, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const viaProxy = { HTTP_PROXY: url, HTTPS_PROXY: url, http_proxy: url, https_proxy: url, NO_PROXY: '127.0.0.1' };
  const agent = claude.createAgent({ envOverrides: viaProxy }, { id: 'network' });
  claude.fake.script({ tools: [{ name: 'WebFetch', input: { url: claude.fake.url, prompt: 'What is this?' } }] });
  await runTurn(agent, 'Read the page');
  await agent.runMiniCompletion('A title');
  // The agent goes first, because close waits until open connections have ended.
  agent.destroy();
  await new Promise((resolve) => proxy.close(resolve));
  expect(asked).toEqual([]);
});
