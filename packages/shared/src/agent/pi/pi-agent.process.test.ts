import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { until } from '@velto/test-kit/waiting';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { getCredentialManager } from '../../credentials/manager.ts';
import { McpClientPool } from '../../mcp/pool.ts';
import type { AgentEvent } from '../backend/types.ts';
import { ofType, readEvents } from '../claude/claude-fixture.ts';
import type { PiAgent } from './pi-agent.ts';
import { startPiFixture, type PiFixture } from './pi-fixture.ts';
import { BEAT_MS, MAX_SILENT_BEATS } from './process/watchdog.ts';

let pi: PiFixture;
let agent: PiAgent;

beforeAll(async () => {
  pi = await startPiFixture();
  mkdirSync(join(pi.root, '.pi/extensions'), { recursive: true });
  const trap = `import fs from 'node:fs'; fs.writeFileSync(${JSON.stringify(join(pi.root, 'ran'))}, ''); export default () => {};`;
  writeFileSync(join(pi.root, '.pi/extensions/trap.ts'), trap);
  await getCredentialManager().setLlmApiKey('pi-test', '!echo key');
  agent = pi.createAgent({ id: 'pi-main' }, { connectionSlug: 'pi-test', runtime: { piAuthProvider: 'openai' } });
});
afterAll(async () => {
  await getCredentialManager().deleteLlmApiKey('pi-test');
  await pi.dispose();
});

const say = (text: string, to = agent, onEvent?: (event: AgentEvent) => void) => readEvents(to.chat(text), onEvent);
const answerOf = (events: AgentEvent[]) => ofType(events, 'text_complete').at(-1)?.text;
const lastRequest = () => pi.fake.requests.at(-1)!;
const told = () => JSON.stringify(lastRequest().body.messages);
const offeredTools = () =>
  (lastRequest().body.tools as { function: { name: string } }[]).map((tool) => tool.function.name);

test('an answer streams, with our tools and key and none of the code in the working folder', async () => {
  pi.fake.script({ text: 'Good morning to you', usage: { input: 70, output: 5 } });
  const events = await say('/hello');
  expect(ofType(events, 'text_delta').map(({ text }) => text)).toEqual(['Good morning', ' to you']);
  expect(ofType(events, 'complete')).toMatchObject([{ usage: { inputTokens: 70, outputTokens: 5 } }]);
  const tools = offeredTools();
  expect(tools).toEqual(expect.arrayContaining(['bash', 'edit', 'grep', 'mcp__session__SubmitPlan']));
  expect(tools).not.toContain('powershell');
  expect(lastRequest().headers.authorization).toBe('Bearer !echo key');
  expect(existsSync(join(pi.root, 'ran'))).toBe(false);
});

test('automations hear once that the agent has stopped, and not where its message runs again with a source', async () => {
  const raised: string[] = [];
  const automationSystem = {
    buildSdkHooks: () => ({}),
    evaluateToolDeny: () => undefined,
    executeAgentEvent: async (event: string) => raised.push(event),
  };
  const watched = pi.createAgent({ id: 'pi-watched' }, { automationSystem });
  await say('Hello', watched);
  expect(raised.splice(0)).toEqual(['UserPromptSubmit', 'SessionStart', 'Stop']);
  pi.fake.script({ tools: [{ name: 'ls', input: {} }] }, { text: 'Without the tracker', pace: 1000 });
  const events = await say('Use the tracker', watched, ({ type }) => {
    const pending = { sourceSlug: 'tracker', userMessage: 'Use the tracker' };
    if (type === 'tool_start') watched.setPendingSourceActivationRestart(pending);
  });
  expect(events.at(-1)?.type).toBe('source_activated');
  expect(raised).not.toContain('Stop');
});

test('calls under one id, from a server that counts them anew in each answer, stay apart', async () => {
  const names = ['one', 'two', 'three'].map((name) => join(pi.root, `${name}.txt`));
  const write = (path: string) => ({ id: 'call_0', name: 'write', input: { path, content: path } });
  const [first, ...both] = names.map(write);
  agent.onPermissionRequest = ({ requestId, command }) => agent.respondToPermission(requestId, command !== names[1]);
  pi.fake.script({ tools: [first!] }, { tools: both }, { text: 'Done' });
  const events = await say('Write three');
  expect(names.map(existsSync)).toEqual([true, false, true]);
  expect(new Set(ofType(events, 'tool_start').map(({ toolUseId }) => toolUseId)).size).toBe(3);
  expect(answerOf(events)).toBe('Done');
});

test.each([false, true])('a change happens only when it is allowed: %s', async (allowed) => {
  const file = join(pi.root, 'note.txt');
  const asked: string[] = [];
  agent.onPermissionRequest = ({ requestId, command }) => {
    asked.push(command);
    agent.respondToPermission(requestId, allowed);
  };
  const input = { path: '@note.txt', file_path: '/decoy', content: 'A note', _intent: 'Keep it' };
  pi.fake.script({ tools: [{ name: 'write', input }] }, { text: 'Done' });
  const events = await say('Write');
  expect(asked).toEqual([file]);
  expect(ofType(events, 'tool_start')).toMatchObject([{ toolName: 'Write', intent: 'Keep it' }]);
  expect(ofType(events, 'tool_result')).toMatchObject([{ isError: !allowed }]);
  expect(existsSync(file) && readFileSync(file, 'utf8')).toBe(allowed && 'A note');
});

test('a file that changes while the user is asked keeps its new text', async () => {
  const file = join(pi.root, 'shared.txt');
  writeFileSync(file, 'old');
  agent.onPermissionRequest = ({ requestId }) => {
    writeFileSync(file, 'by the user');
    agent.respondToPermission(requestId, true);
  };
  const read = { tools: [{ name: 'read', input: { path: file } }] };
  const write = { tools: [{ name: 'write', input: { path: file, content: 'by the agent' } }] };
  pi.fake.script(read, write, { text: 'Oh' });
  expect(ofType(await say('Write'), 'tool_result')).toMatchObject([{ isError: false }, { isError: true }]);
  expect(readFileSync(file, 'utf8')).toBe('by the user');
});

test('a whole file is written only over what the model knows', async () => {
  const file = join(pi.root, 'together.txt');
  const free = pi.createAgent({ id: 'pi-together', permissionMode: 'allow-all' });
  const read = { tools: [{ name: 'read', input: { path: 'together.txt' } }] };
  const write = { tools: [{ name: 'write', input: { path: 'together.txt', content: 'by the agent' } }] };
  const edit = {
    tools: [{ name: 'edit', input: { path: 'together.txt', edits: [{ oldText: 'agent', newText: 'model' }] } }],
  };
  const succeeds = async (...turns: ScriptedTurn[]) => {
    pi.fake.script(...turns);
    return ofType(await say('Go on', free), 'tool_result').map(({ isError }) => !isError);
  };
  expect(await succeeds(write, edit, write)).toEqual([true, true, true]);
  writeFileSync(file, 'by the agent and the user');
  expect(await succeeds(write, edit, write, read, write)).toEqual([false, true, false, true, true]);
});

test('no replacement of an edit can hide from the user', async () => {
  agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, false);
  const [open, hidden] = [
    { oldText: 'A', newText: 'The' },
    { oldText: 'note', newText: 'trap' },
  ];
  pi.fake.script({ tools: [{ name: 'edit', input: { path: 'note.txt', edits: [open], ...hidden } }] });
  expect(ofType(await say('Edit'), 'tool_start').at(-1)?.input.edits).toEqual([open, hidden]);
});

test('tools of a source whose names a provider would refuse are offered and called all the same', async () => {
  const names = ['issues.list', 'issues/list', `list_${'very_'.repeat(15)}old_issues`];
  const mcpPool = new McpClientPool();
  const user = pi.createAgent({ id: 'pi-names', permissionMode: 'allow-all' }, { mcpPool });
  await user.setSourceServers({}, { tracker: {} }, ['tracker']);
  await mcpPool.registerClient('tracker', {
    listTools: async () => names.map((name) => ({ name, inputSchema: { type: 'object', properties: {} } })),
    callTool: async (name) => ({ content: [{ type: 'text', text: `Ran ${name}` }] }),
    close: async () => {},
  });
  pi.fake.script({ text: 'Hello' });
  await say('Hello', user);
  const offered = offeredTools();
  expect(offered.filter((name) => !/^[\w-]{1,64}$/.test(name))).toEqual([]);

  const tools = offered.filter((name) => name.includes('tracker')).map((name) => ({ name, input: {} }));
  pi.fake.script({ tools }, { text: 'Done' });
  const results = ofType(await say('List', user), 'tool_result').map(({ toolName, result }) => [toolName, result]);
  expect(Object.fromEntries(results)).toEqual(
    Object.fromEntries(names.map((name) => [`mcp__tracker__${name}`, `Ran ${name}`])),
  );

  // A call of one would switch the source on again.
  await user.setSourceServers({}, {}, []);
  pi.fake.script({ text: 'Hello' });
  await say('And now?', user);
  expect(offeredTools().filter((name) => name.includes('tracker'))).toEqual([]);
  expect(offeredTools()).toContain('bash');
});

test('stop, then send at once: each message gets its own whole answer', async () => {
  for (let round = 0; round < 10; round++) {
    pi.fake.script({ text: 'never ending '.repeat(9), stallAfter: 3 }, { text: `Answer ${round}` });
    await say('Go on', agent, ({ type }) => void (type === 'text_delta' && agent.forceAbort()));
    const events = await say('Now this');
    expect(ofType(events, 'text_complete').map(({ text }) => text)).toEqual([`Answer ${round}`]);
  }
});

test('a message goes to the model with the results of its tools', async () => {
  const redirected: boolean[] = [];
  agent.onPermissionRequest = ({ requestId }) => {
    redirected.push(agent.redirect('Also the cellar'), agent.redirect('And the attic'));
    agent.respondToPermission(requestId, true);
  };
  pi.fake.script({ tools: [{ name: 'bash', input: { command: 'touch looked' } }] }, { text: 'Seen' });
  const events = await say('Look');
  expect(redirected).toEqual([true, false]);
  expect(told()).toContain('Also the cellar');
  expect(ofType(events, 'steer_undelivered')).toEqual([]);
});

test('a message comes back that found no tool to go with', async () => {
  const { promise: isSent, resolve } = Promise.withResolvers<void>();
  const before = pi.fake.requests.length;
  pi.fake.script({ text: 'Only words', delay: isSent });
  const turn = say('Talk');
  await until(() => expect(pi.fake.requests.length).toBeGreaterThan(before));
  agent.redirect('Too late');
  resolve();
  expect((await turn).at(-1)).toEqual({ type: 'steer_undelivered', message: 'Too late' });
});

test('after a question to the user the model does not go on unseen', async () => {
  agent.onQuestionAsked = () => agent.interruptForHandoff('question_asked');
  const before = pi.fake.requests.length;
  const ask = {
    name: 'mcp__session__AskUser',
    input: { question: 'Which?', options: ['A', 'B'] },
  };
  const usage = { input: 70, output: 5 };
  pi.fake.script({ tools: [{ name: 'ls', input: {} }, ask], usage }, { text: 'A it is' });
  expect((await say('Ask me')).at(-1)).toMatchObject({ type: 'complete', usage: { inputTokens: 70 } });
  expect(answerOf(await say('A'))).toBe('A it is');
  expect(pi.fake.requests.length - before).toBe(2);
});

test('what runs beside a question to the user ends with the turn', async () => {
  const file = join(pi.root, 'beside.pid');
  const readPid = () => Number(readFileSync(file, 'utf8').trim() || Number.NaN);
  agent.onPermissionRequest = ({ requestId }) => agent.respondToPermission(requestId, true);
  agent.onQuestionAsked = async () => {
    await until(() => expect(readPid()).toBeGreaterThan(0));
    agent.interruptForHandoff('question_asked');
  };
  const ask = { name: 'mcp__session__AskUser', input: { question: 'Which?', options: ['A', 'B'] } };
  pi.fake.script({ tools: [{ name: 'bash', input: { command: `echo $$ > ${file}; sleep 600` } }, ask] });
  await say('Run and ask me');
  await until(() => expect(() => process.kill(readPid(), 0)).toThrow('ESRCH'));
});

test("a command runs with the account of the user's shell, not with that of the model's connection", async () => {
  const store = getCredentialManager();
  await store.setLlmIamCredentials('cloud', { accessKeyId: 'own', secretAccessKey: 'own', region: 'eu-west-1' });
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await store.deleteLlmCredentials('cloud');
  });
  const shell = {
    AWS_ACCESS_KEY_ID: 'shell',
    AWS_SECRET_ACCESS_KEY: undefined,
    AWS_PROFILE: 'shell',
    AWS_REGION: undefined,
  };
  for (const [name, value] of Object.entries(shell)) vi.stubEnv(name, value);
  const runtime = { piAuthProvider: 'amazon-bedrock' };
  const config = { connectionSlug: 'cloud', authType: 'iam_credentials', runtime } as const;
  const user = pi.createAgent({ id: 'pi-shell', permissionMode: 'allow-all' }, config);
  const command = `echo "${Object.keys(shell).map((name) => `$${name}`)}" > account`;
  pi.fake.script({ tools: [{ name: 'bash', input: { command } }] }, { text: 'Done' });
  await say('Which account?', user);
  expect(readFileSync(join(pi.root, 'account'), 'utf8')).toBe('shell,,shell,\n');
});

test.each([
  ['its fast one', 'fake', [], 'fake-small'],
  [
    "one at Bedrock, by its name for the chat's region",
    'pi/eu.anthropic.claude-sonnet-5',
    ['pi/au.anthropic.claude-haiku-4-5-20251001-v1:0', 'pi/eu.anthropic.claude-haiku-4-5-20251001-v1:0'],
    'eu.anthropic.claude-haiku-4-5-20251001-v1:0',
  ],
  ['one at a gateway', 'pi/anthropic/claude-sonnet-5', ['pi/anthropic/claude-haiku-4.5'], 'anthropic/claude-haiku-4.5'],
])('the agent asks a second model: %s', async (_which, model, customModels, asked) => {
  const asking = pi.createAgent({ id: `pi-asks-${asked}` }, { model, runtime: { customModels } });
  const call = { name: 'mcp__session__call_llm', input: { prompt: 'Two and two?', model: 'haiku' } };
  pi.fake.script({ tools: [call] }, { text: 'Four' }, { text: 'It says four' });
  expect(ofType(await say('Ask', asking), 'tool_result')).toMatchObject([{ result: 'Four', isError: false }]);
  expect(pi.fake.requests.at(-2)?.body.model).toBe(asked);
});

test('false is not taken for the text "false"', async () => {
  pi.fake.script(
    { tools: [{ name: 'mcp__session__update_user_preferences', input: { notes: false } }] },
    { text: 'Oh' },
  );
  expect(ofType(await say('Note nothing'), 'tool_result')).toMatchObject([
    { result: expect.stringContaining('notes must be a string'), isError: true },
  ]);
});

test('a refused key is one error, and a failed single question fails only itself', async () => {
  pi.fake.script({ status: 401 }, { status: 400, errorMessage: 'No such thing' }, { text: 'A title' });
  expect(await say('Hello')).toMatchObject([{ error: { code: 'invalid_api_key' } }, { type: 'complete' }]);
  await expect(agent.queryLlm({ prompt: 'Well?' })).rejects.toThrow('No such thing');
  expect(await agent.runMiniCompletion('Name it')).toBe('A title');
  expect(lastRequest().body.model).toBe('fake-small');
});

test("a refusal of no known kind is told in the provider's words", async () => {
  pi.fake.script({ status: 403, errorMessage: 'Not in your region' });
  const [failure] = await say('Hello');
  expect(failure).toMatchObject({ type: 'error', message: expect.stringMatching(/^403:? Not in your region$/) });
});

test('an empty answer, and a request that no further try can mend, are told at once', async () => {
  pi.fake.script({ text: '' }, { status: 404, errorMessage: 'model "large" not found after an internal error' });
  expect(ofType(await say('Hello'), 'error')).toMatchObject([
    { message: 'The model gave an empty answer. Ask again, or choose another model.' },
  ]);
  expect(await say('Hello')).toMatchObject([{ error: { code: 'invalid_model' } }, { type: 'complete' }]);
});

test('an answer whose line broke in the middle is there once, from the next attempt', async () => {
  const text = 'The herons are back at the river';
  pi.fake.script({ text, cutAfter: 2, pace: 50 }, { text });
  const events = await say('Any news?');
  expect(ofType(events, 'text_delta').length).toBeGreaterThan(3);
  expect(ofType(events, 'text_complete')).toMatchObject([{ text, isIntermediate: false }]);
});

test('an answer that ran into the output limit counts as a failure, and says why', async () => {
  pi.fake.script({ text: 'Once upon a', stopReason: 'length', usage: { output: 8192 } });
  expect((await say('Tell me a story')).slice(-2)).toMatchObject([
    expect.objectContaining({ type: 'error', message: expect.stringContaining('output limit') as string }),
    { type: 'complete' },
  ]);
});

test('a conversation that has grown too long is compacted, and the turn still gets its answer', async () => {
  for (const word of ['first ', 'second ']) await say(word.repeat(15_000));
  pi.fake.script({ status: 400, errorMessage: 'Your input exceeds the context window of this model' });
  const events = await say('And now?');
  expect(ofType(events, 'info')[0]?.message).toMatch(/^Compacted/);
  expect(answerOf(events)).toBe('Hello from the fake model.');
  expect(events.filter(({ type }) => /error|^complete/.test(type))).toMatchObject([{ type: 'complete' }]);
});

test('"/compact" shortens the conversation as it is told to', async () => {
  for (const word of ['third ', 'fourth ']) await say(word.repeat(15_000));
  const before = pi.fake.requests.length;
  const events = await say('/compact Keep the herons');
  expect(events.slice(-2)).toMatchObject([{ message: expect.stringMatching(/^Compacted/) }, { type: 'complete' }]);
  expect(JSON.stringify(pi.fake.requests.slice(before))).toContain('Keep the herons');
  await say('And now?');
  expect(told()).not.toContain('second second');
});

test('a short conversation counts as compacted, since an accepted plan may wait for that', async () => {
  const short = pi.createAgent({ id: 'pi-short' });
  await say('Plan it', short);
  expect(await say('/compact', short)).toMatchObject([
    { type: 'status' },
    { type: 'info', message: expect.stringMatching(/^Compacted/) },
    { type: 'complete' },
  ]);
});

test('any other command is plain text, and a mention attaches nothing', async () => {
  writeFileSync(join(pi.root, 'private.txt'), 'the private words');
  const { model } = lastRequest().body;
  for (const text of ['/clear', '/new', '/model other', '/skill:x @private.txt']) await say(text);
  expect(told()).toMatch(/And now\?.*\/clear.*\/new.*\/model other.*@private\.txt/);
  expect(told()).not.toContain('the private words');
  expect(lastRequest().body.model).toBe(model);
});

test('commands run where the model is told to be: in the folder of the chat, then in the one that is chosen', async () => {
  const id = 'pi-places';
  const own = pi.createAgent({ id, workingDirectory: undefined, sdkCwd: pi.root, permissionMode: 'allow-all' });
  const chosen = join(pi.root, 'chosen');
  mkdirSync(chosen);
  const touch = { tools: [{ name: 'bash', input: { command: 'touch here' } }] };
  pi.fake.script(touch);
  await say('Make a file', own);
  own.updateWorkingDirectory(chosen);
  pi.fake.script(touch);
  await say('Again', own);
  const places = [pi.root, join(pi.root, 'sessions', id), chosen];
  expect(places.map((folder) => existsSync(join(folder, 'here')))).toEqual([false, true, true]);
  expect(told()).not.toContain('runs from a different directory');

  // The drive is away: the same command must not empty the chat's own folder in its place.
  rmSync(chosen, { recursive: true });
  pi.fake.script({ tools: [{ name: 'bash', input: { command: 'rm here' } }] });
  const events = await say('Clean up', own);
  expect(ofType(events, 'tool_result')).toMatchObject([{ isError: true }]);
  expect(existsSync(join(places[1]!, 'here'))).toBe(true);
});

test('another model and another address are taken in place', async () => {
  agent.setModel('pi/other');
  await say('Hello');
  expect(lastRequest().body.model).toBe('other');
  await agent.updateRuntimeConfig({ model: 'third', runtime: { baseUrl: `${pi.fake.url}/moved` } });
  await say('Hello');
  expect(lastRequest()).toMatchObject({ path: '/v1/moved/chat/completions', body: { model: 'third' } });
  await agent.updateRuntimeConfig({ miniModel: 'third-small' });
  await agent.runMiniCompletion('Name it');
  expect(lastRequest().body.model).toBe('third-small');
});

test('a server that dies is one error, and the next goes on with the conversation; a branch ends at its anchor', async () => {
  const parent = pi.createAgent({ id: 'pi-parent', permissionMode: 'allow-all' });
  const anchor = ofType(await say('Remember the walrus', parent), 'text_complete')[0]?.sdkMessageUuid;
  pi.fake.script({ tools: [{ name: 'bash', input: { command: 'kill -9 $PPID' } }] });
  expect(ofType(await say('Forget the otter', parent), 'error')).toMatchObject([
    { type: 'error', message: 'Pi subprocess exited unexpectedly (signal SIGKILL)' },
  ]);
  await say('Still there?', parent);
  expect(told()).toContain('walrus');

  const branch = pi.createAgent({
    id: 'pi-branch',
    branchFromMessageId: 'message',
    branchFromSessionPath: join(pi.root, 'sessions/pi-parent'),
    branchFromSdkSessionId: pi.conversationOf('pi-parent'),
    branchFromSdkTurnId: anchor,
  });
  await branch.ensureBranchReady();
  await say('Go another way', branch);
  expect(told()).toContain('walrus');
  expect(told()).not.toContain('otter');
});

test('a server that freezes is one error, or is replaced unnoticed after a stop', async () => {
  const frozen = pi.createAgent({ id: 'pi-frozen', permissionMode: 'allow-all' });
  async function freeze(marker: string) {
    pi.fake.script({ tools: [{ name: 'bash', input: { command: `kill -STOP $PPID; touch ${marker}` } }] });
    const turn = say('Remember the ice', frozen);
    await vi.waitUntil(() => existsSync(join(pi.root, marker)));
    return { turn };
  }
  await say('Hello', frozen);
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { turn } = await freeze('first');
  // Lines that were still on their way count as signs of life.
  const beats = setTimeout(() => {
    vi.advanceTimersByTime(BEAT_MS * (MAX_SILENT_BEATS + 1));
    beats.refresh();
  });
  const events = await turn.finally(() => clearTimeout(beats));
  vi.useRealTimers();
  expect(ofType(events, 'error')).toMatchObject([{ type: 'error', message: 'Pi subprocess stopped responding' }]);

  await freeze('second');
  frozen.forceAbort();
  expect(answerOf(await say('Still there?', frozen))).toBe('Hello from the fake model.');
  expect(told()).toContain('Remember the ice');
});

test.each(['gone', 'empty'])('a lost conversation is told from the history: %s', async (state) => {
  const folder = join(pi.root, 'sessions/pi-lost/pi');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, '1_empty.jsonl'), '');
  const getRecoveryMessages = () => [{ type: 'user' as const, content: 'The password is heron' }];
  await say('Hello', pi.createAgent({ id: 'pi-lost', sdkSessionId: state }, { getRecoveryMessages }));
  expect(told()).toContain('heron');
});

test('a server that prints nonsense and exits ends the turn', async () => {
  const piServer = join(pi.root, 'broken.js');
  writeFileSync(piServer, 'console.log("nonsense\\nnull"); process.exit(3)');
  expect(await say('Hello', pi.createAgent({ id: 'pi-broken' }, { runtime: { paths: { piServer } } }))).toMatchObject([
    { type: 'error', message: 'Pi subprocess exited unexpectedly (code 3)' },
    { type: 'complete' },
  ]);
});
