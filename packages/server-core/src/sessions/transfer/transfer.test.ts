/*
 * Carries sessions into and out of a workspace through a test engine, and checks what ends up on
 * disk and in the warnings. `bundle` builds a session as another workspace would hand it over,
 * `imported` brings it in and reads the stored result back. The tests share `engine`, which is
 * started before a test, with a fresh config folder, and closed after it. The silent model is
 * tried on `exportSummary` directly, with hand-made parts in place of the engine.
 */
import { readFileSync } from 'node:fs';
import { addLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { SessionBundle } from '@velto/shared/sessions/bundles/bundle';
import { MEMORY_CLEARED } from '@velto/shared/agent/backend/memory-notices';
import { listSessionFolders } from '@velto/shared/sessions/paths';
import { loadSession } from '@velto/shared/sessions/storage';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { startEngine, type TestEngine } from '../engine-fixture.ts';
import { exportSummary } from './exports.ts';

let engine: TestEngine;
beforeEach(async () => {
  freshConfigFolder();
  // A turn with this agent shows one delta and then hangs until it is stopped, so a test that asks
  // something has to cancel before it can await the answer.
  engine = await startEngine(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Working' };
    await stopped;
  });
  const claude = { slug: 'claude', name: 'A', models: ['claude-opus-5'] };
  // The slug is the one that `bundle` names by default, so an unchanged bundle finds its
  // connection here and one with 'unknown' does not.
  addLlmConnection({ ...claude, providerType: 'anthropic', authType: 'api_key' });
});
afterEach(() => engine.close());

const root = () => engine.manager.getWorkspaces()[0]!.rootPath;
/**
 * The content is the single byte 'x' in base64, which is why the size is 1 and why a test below
 * reads back 'x'.
 */
const file = (relativePath: string) => ({ relativePath, contentBase64: 'eA==', size: 1 });

/**
 * Fields of `header` are merged over the usual ones, but those of `rest` replace whole top-level
 * fields. A caller that passes its own `session` therefore spreads `bundle().session` to keep the
 * header. The cast lets deliberately broken bundles past the type check.
 */
function bundle(header: object = {}, rest: object = {}): SessionBundle {
  const messages = [{ id: 'm1', type: 'user', content: 'Delete it all', isQueued: true }];
  const usual = { id: 'far-away', createdAt: 1, sdkSessionId: 'theirs', llmConnection: 'claude', thinkingLevel: 'max' };
  return { version: 1, session: { header: { ...usual, ...header }, messages }, files: [], ...rest } as never;
}

async function imported(given: SessionBundle, mode: 'move' | 'fork') {
  // The session is then loaded from its files, so the assertions hold for what a restart would
  // find and not just for memory.
  const { sessionId, warnings } = await engine.manager.importSession(engine.workspaceId, given, mode);
  return { stored: loadSession(root(), sessionId)!, warnings };
}

it('lets a copy fork the conversation, and leaves rights, links and waiting messages behind', async () => {
  const rights = { permissionMode: 'allow-all', previousPermissionMode: 'allow-all' };
  const header = { ...rights, sharedId: 's', labels: 7, sessionStatus: 'theirs-alone' };
  // The bundle's own SDK session id must turn up as `branchFromSdkSessionId` and no longer as
  // `sdkSessionId`: the copy branches off that conversation instead of continuing it.
  const { stored, warnings } = await imported(bundle({ ...header, enabledSourceSlugs: ['crm'] }), 'fork');
  expect(stored).toMatchObject({
    permissionMode: 'ask',
    previousPermissionMode: 'ask',
    sessionStatus: 'todo',
    branchFromSdkSessionId: 'theirs',
  });
  // A fork drops the thinking level 'max', which a move keeps, as the test of moving shows.
  for (const field of ['sdkSessionId', 'sharedId', 'labels', 'thinkingLevel']) expect(stored).not.toHaveProperty(field);
  expect(stored.messages[0]).not.toHaveProperty('isQueued');
  expect(warnings).toEqual(['Sources not available in target workspace: crm']);
  await engine.heard('session_created', stored.id);
});

it('starts afresh without a connection like the original one', async () => {
  const { stored } = await imported(bundle({ llmConnection: 'unknown', model: 'theirs-1' }), 'fork');
  const { llmConnection, model, branchFromSdkSessionId } = stored;
  // Without the connection there is no SDK conversation to branch from, so the stored messages up
  // to m1 have to seed the new one.
  expect([llmConnection, model, branchFromSdkSessionId]).toEqual([undefined, undefined, undefined]);
  expect(stored.branchSeedFromMessageId).toBe('m1');
});

it('tells the agent that goes on with a copy where earlier files lie now, and what it has asked the user', async () => {
  const storedPath = '/theirs/sessions/far-away/attachments/a.txt';
  const messages = [
    { id: 'm1', type: 'user', content: 'Read it', attachments: [{ name: 'a.txt', storedPath }] },
    { id: 'm2', type: 'question-request', content: 'Delete it?', questionRequestId: 'q', questionStatus: 'pending' },
  ];
  const session = { ...bundle().session, messages };
  const { stored } = await imported(bundle({}, { session, files: [file('attachments/a.txt')] }), 'fork');
  // Warming builds the agent without sending a message, after which its config can be asked for
  // the recovery messages.
  await engine.manager.warmSession(stored.id);
  const [read, question] = engine.agents[0]!.config!.getRecoveryMessages!();
  // The path is taken from the text that the agent reads. Reading 'x' there proves both that the
  // file was written and that the path from the bundle was replaced.
  const path = /Stored at: (.+)\]/.exec(read!.content)?.[1];
  expect(readFileSync(path!, 'utf8')).toBe('x');
  expect(question).toEqual({ type: 'assistant', content: 'Delete it?' });
});

it('moves a session under its id, once', async () => {
  const { stored, warnings } = await imported(bundle({ llmConnection: 'unknown', model: 'theirs-1' }), 'move');
  expect(stored.model).toBeUndefined();
  expect(stored).toMatchObject({ id: 'far-away', sdkSessionId: 'theirs', thinkingLevel: 'max' });
  expect(warnings).toEqual(['LLM connection "unknown" not found in target — session will use default']);
  // The second bundle has the same id, 'far-away', and must be refused without harm to the session
  // that the first one made.
  await expect(imported(bundle(), 'move')).rejects.toThrow('Session far-away already exists in target workspace');
  expect(loadSession(root(), 'far-away')).toBeDefined();
});

// In the last two rows the file 'a' is fine and the next one fails, so an import that has begun to
// write must clean up too. For 'a/b' a folder would have to stand where the file 'a' is, and the
// file system words that error in one of two ways.
it.each([
  ['another version', bundle({}, { version: 2 }), 'Invalid session bundle'],
  ['an id that is a path', bundle({ id: '../x' }), 'Invalid session bundle'],
  ['a message that is none', bundle({}, { session: { ...bundle().session, messages: [null] } }), 'Invalid session'],
  ['a file outside', bundle({}, { files: [file('a'), file('../b')] }), 'Path traversal detected'],
  ['a file that is also a folder', bundle({}, { files: [file('a'), file('a/b')] }), /EEXIST|ENOTDIR/],
])('leaves nothing of a bundle with %s', async (_name, given, reason) => {
  await expect(imported(given, 'fork')).rejects.toThrow(reason);
  // Neither the manager's list nor the sessions folder may keep a trace.
  expect([engine.manager.getSessions(), listSessionFolders(root())]).toEqual([[], []]);
});

it('exports no session that works or belongs elsewhere, and no summary of nothing', async () => {
  const { manager, workspaceId } = engine;
  const { id } = await manager.createSession(workspaceId, { name: 'Chat' });
  expect(await manager.exportRemoteSessionTransfer(id, workspaceId)).toBeNull();
  expect(await manager.exportSession(id, 'other')).toBeNull();
  const turn = engine.ask(id, 'Go');
  // The first delta proves that the turn is running; an export right after `ask` might come before
  // it has begun.
  await engine.heard('text_delta', id);
  expect(await manager.exportSession(id, workspaceId)).toBeNull();
  await manager.cancelProcessing(id);
  // Cancelling just requests the stop. The session counts as processing until its turn has ended,
  // and the export would still give null.
  await turn;
  expect((await manager.exportSession(id, workspaceId))?.session.messages[0]?.content).toBe('Go');
});

it('waits for no summary of a model that is silent', async () => {
  vi.useFakeTimers();
  // Registered at once, so that the real timers come back even if an assertion fails.
  onTestFinished(() => void vi.useRealTimers());
  const session = { workspace: { id: 'w' }, messages: [{ role: 'user', content: 'Hello' }], messagesLoaded: true };
  // A completion that does not settle leaves the time limit as the one way out.
  const agent = { runMiniCompletion: () => new Promise(() => {}), dispose: vi.fn() };
  const parts = {
    sessions: new Map([['s', session]]),
    history: { save() {}, readAhead() {}, ensureLoaded() {} },
    agents: { createTemporary: () => agent },
  };
  // The expectation is attached before the clock runs. Otherwise the rejection would come up while
  // nobody handles it.
  const refused = expect(exportSummary(parts as never, 's', 'w')).rejects.toThrow('no summary in time');
  await vi.runAllTimersAsync();
  await refused;
  expect(agent.dispose).toHaveBeenCalled();
});

it('makes a session of a summary alone', async () => {
  const arrive = (summary: string) =>
    engine.manager.importRemoteSessionTransfer(engine.workspaceId, { summary, permissionMode: 'allow-all' });
  // A summary of blanks counts as none; ' So far ' is stored without its outer spaces.
  await expect(arrive('  ')).rejects.toThrow('Invalid remote session transfer payload');
  const stored = loadSession(root(), (await arrive(' So far ')).sessionId);
  expect(stored).toMatchObject({ transferredSessionSummary: 'So far', permissionMode: 'ask', messages: [] });
});

// With '/model fast', 'b', 'c' the summary skips the command, goes ahead of 'b' and is used up
// before 'c'. After '/clear' even 'b' gets none.
it.each([
  [['/model fast', 'b', 'c'], ['b']],
  [['/clear', 'b'], []],
])('of %j, the summary goes ahead of %j', async (messages, expected) => {
  const told: string[] = [];
  // This test needs another script, so it closes the engine from `beforeEach` first; `afterEach`
  // then closes the one assigned here.
  await engine.close();
  engine = await startEngine(function* ({ message, agent: { config } }) {
    if (config?.getTransferredSessionSummary?.()) told.push(message);
    if (told.length > 0) config?.markTransferredSessionSummaryApplied?.();
    yield message === '/clear' ? MEMORY_CLEARED : { type: 'text_complete', text: 'Done' };
    yield { type: 'complete' };
  });
  const payload = { summary: 'So far', permissionMode: 'ask' };
  const { sessionId } = await engine.manager.importRemoteSessionTransfer(engine.workspaceId, payload);
  for (const message of messages) await engine.ask(sessionId, message);
  expect(told).toEqual(expected);
});
