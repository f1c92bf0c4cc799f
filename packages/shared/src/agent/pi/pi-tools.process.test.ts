import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { getCredentialManager } from '../../credentials/manager.ts';
import { McpClientPool } from '../../mcp/pool.ts';
import { ofType, readEvents } from '../claude/claude-fixture.ts';
import type { PiAgent } from './pi-agent.ts';
import { startPiFixture, type PiFixture } from './pi-fixture.ts';

let pi: PiFixture;
let agent: PiAgent;

beforeAll(async () => {
  pi = await startPiFixture();
  agent = pi.createAgent({ id: 'pi-tools' });
});
afterAll(() => pi.dispose());

const say = (text: string, to = agent) => readEvents(to.chat(text));
const lastRequest = () => pi.fake.requests.at(-1)!;
const offeredTools = () =>
  (lastRequest().body.tools as { function: { name: string } }[]).map((tool) => tool.function.name);

test('calls under one id, from a server that counts them anew in each answer, stay apart', async () => {
  const names = ['one', 'two', 'three'].map((name) => join(pi.root, `${name}.txt`));
  const write = (path: string) => ({ id: 'call_0', name: 'write', input: { path, content: path } });
  const [first, ...both] = names.map(write);
  agent.onPermissionRequest = ({ requestId, command }) => agent.respondToPermission(requestId, command !== names[1]);
  pi.fake.script({ tools: [first!] }, { tools: both }, { text: 'Done' });
  const events = await say('Write three');
  expect(names.map(existsSync)).toEqual([true, false, true]);
  expect(new Set(ofType(events, 'tool_start').map(({ toolUseId }) => toolUseId)).size).toBe(3);
  expect(ofType(events, 'text_complete').at(-1)?.text).toBe('Done');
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
  expect(JSON.stringify(lastRequest().body.messages)).not.toContain('runs from a different directory');

  // The drive is away: the same command must not empty the chat's own folder in its place.
  rmSync(chosen, { recursive: true });
  pi.fake.script({ tools: [{ name: 'bash', input: { command: 'rm here' } }] });
  const events = await say('Clean up', own);
  expect(ofType(events, 'tool_result')).toMatchObject([{ isError: true }]);
  expect(existsSync(join(places[1]!, 'here'))).toBe(true);
});
