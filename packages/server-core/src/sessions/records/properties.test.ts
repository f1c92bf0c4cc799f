/*
 * Runs session properties, read marks and working folders through a whole engine with scripted
 * agents. What comes out is checked in the manager's live list, in the record on disk, in the
 * events that windows hear and in what the agents were given. Each test gets its own config folder
 * and engine, so that connections and workspace defaults set in one do not reach the next. Some
 * tests close the engine and start another on the same folder, to see what outlives a restart.
 */
import type { AnnotationV1 } from '@velto/core/index';
import {
  addLlmConnection,
  setDefaultLlmConnection,
  updateLlmConnection,
} from '@velto/shared/config/llm/llm-connection-store';
import { LABEL_CONFIG_FILE } from '@velto/shared/labels/config';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { loadSession } from '@velto/shared/sessions/storage';
import { loadAllSkills } from '@velto/shared/skills/storage';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { quote } from '@velto/shared/i18n/say';
import { startEngine, type TestEngine } from '../engine-fixture.ts';

/**
 * Replaced by tests that restart, so the helpers below read it on each call. A `manager` taken out
 * of it earlier belongs to the closed engine.
 */
let engine: TestEngine;
/**
 * Each turn gives one answer, so a session that was asked once holds two messages: the user's at
 * index 0 and the answer at index 1.
 */
const start = () => startEngine(() => [{ type: 'text_complete', text: 'Hi' }, { type: 'complete' }]);
// The folder comes first, as the engine must start on the new one. A restart inside a test calls
// only `start`, which keeps what was saved.
beforeEach(async () => {
  freshConfigFolder();
  engine = await start();
});
// Closes the engine that is current by then; a test that starts another has to close the first one
// itself.
afterEach(() => engine.close());

/**
 * Also handed to `map` as it is: the index that comes as a second argument is ignored.
 */
const create = async (options = {}) => (await engine.manager.createSession(engine.workspaceId, options)).id;
/**
 * The live state in memory, which may be ahead of the record that `loadSession` reads from disk.
 */
const listed = (id: string) => engine.manager.getSessions().find((session) => session.id === id)!;
const root = () => engine.manager.getWorkspaces()[0]!.rootPath;

/**
 * Two connections that differ only in their slug, with 'one' as the default. They are given no
 * list of models; the test that needs one adds it.
 */
function addConnections(): void {
  const connection = { name: 'A', providerType: 'anthropic', authType: 'api_key', createdAt: 0 } as const;
  for (const slug of ['one', 'two']) addLlmConnection({ ...connection, slug } as never);
  setDefaultLlmConnection('one');
}

it('counts answers that nobody has seen, and only those that the user could see', async () => {
  const { manager, workspaceId } = engine;
  const [seen, unseen, hidden] = [await create(), await create(), await create({ hidden: true })];
  // Set before the question, because the end of a turn looks at who is viewing at that moment.
  await manager.setActiveViewingSession(seen, workspaceId, 'window');
  for (const id of [seen, unseen, hidden]) await engine.ask(id, 'Hello');
  // A session that was viewed all along never had the flag set, so it is undefined rather than
  // false.
  expect([seen, unseen].map((id) => listed(id).hasUnread ?? false)).toEqual([false, true]);
  // Two sessions are unread here, but the hidden one is left out of the count.
  expect(manager.getUnreadSummary()).toMatchObject({ totalUnreadSessions: 1 });
  await manager.markAllSessionsRead(workspaceId);
  expect(manager.getUnreadSummary()).toMatchObject({ totalUnreadSessions: 0 });

  // Not opened since the start: the mark must not bring the old reading position back.
  await manager.flushAllSessions();
  // Closing and starting again on the same folder makes the session come from its record, which by
  // now holds a reading position.
  await engine.close();
  engine = await start();
  await engine.manager.markSessionUnread(seen);
  // Read from disk, since a position that was only cleared in memory would return with the next
  // start.
  expect(loadSession(root(), seen)).toMatchObject({ hasUnread: true });
  expect(loadSession(root(), seen)!.lastReadMessageId).toBeUndefined();
});

// A failed turn brings no new final reply, so unread can't be found by comparing reply ids; what
// decides is whether a window shows the session when the turn ends.
it('marks a chat that failed out of sight, after an answer that was read', async () => {
  const { manager, workspaceId } = engine;
  const [seen, unseen] = [await create(), await create()];
  for (const id of [seen, unseen]) await engine.ask(id, 'Hello');
  await manager.markAllSessionsRead(workspaceId);
  await manager.setActiveViewingSession(seen, workspaceId, 'window');
  // The agents of the first turn serve the second as well, so replacing their `chat` makes the
  // next turn fail.
  for (const agent of engine.agents) {
    agent.chat = async function* () {
      yield { type: 'error', message: quote<string>('Overloaded').words };
      yield { type: 'complete' };
    };
  }
  for (const id of [seen, unseen]) await engine.ask(id, 'Go on');
  // Both flags were set by the first answer and cleared by marking all as read, hence a plain
  // false without a fallback.
  expect([seen, unseen].map((id) => listed(id).hasUnread)).toEqual([false, true]);
  // Else the board of a window that opens now would show it as done.
  expect(listed(seen).lastMessageRole).toBe('error');
});

it('keeps a conversation on the connection that it began with', async () => {
  addConnections();
  const id = await create({ llmConnection: 'one' });
  // Allowed because the session has no messages yet.
  await engine.manager.setSessionConnection(id, 'two');
  expect((await engine.heard('connection_changed', id)).connectionSlug).toBe('two');
  // Still without messages, so it is the lookup of the slug that refuses and not the rule about
  // started sessions.
  await expect(engine.manager.setSessionConnection(id, 'three')).rejects.toThrow('not found');
  await engine.ask(id, 'Hello');
  await expect(engine.manager.setSessionConnection(id, 'one')).rejects.toThrow('after session has started');
  // The model is taken over, while the connection that comes with it is passed over without an
  // error, since the conversation has begun on 'two'.
  await engine.manager.updateSessionModel(id, engine.workspaceId, 'claude-opus-4-8', 'one');
  expect(listed(id)).toMatchObject({ llmConnection: 'two', model: 'claude-opus-4-8' });
  // Null gives up the chat's own model. The workspace names none here, so nothing is left to
  // store.
  await engine.manager.updateSessionModel(id, engine.workspaceId, null);
  expect(loadSession(root(), id)!.model).toBeUndefined();
});

it('tells the windows which connection a model brings along', async () => {
  addConnections();
  const id = await create({ llmConnection: 'one' });
  // On a fresh session the model may move the connection too, and windows must hear of that as
  // they do after `setSessionConnection`.
  await engine.manager.updateSessionModel(id, engine.workspaceId, 'own', 'two');
  expect((await engine.heard('connection_changed', id)).connectionSlug).toBe('two');
});

it('does not move a chat that was answered to a new default connection', async () => {
  addConnections();
  const [answered, fresh] = [await create(), await create()];
  // Only this session has an answer before the default changes; the other one is still free to
  // follow it.
  await engine.ask(answered, 'Hello');
  setDefaultLlmConnection('two');
  for (const id of [answered, fresh]) await engine.ask(id, 'Hello');
  // Keeping a connection only asks the history to persist and doesn't wait for it, so the records
  // are read after a flush.
  await engine.manager.flushAllSessions();
  expect([answered, fresh].map((id) => loadSession(root(), id)!.llmConnection)).toEqual(['one', 'two']);
});

it('asks a new default connection for no model that only the one before had', async () => {
  addConnections();
  // From here on 'two' offers a single model, which is what the models of both chats are matched
  // against.
  updateLlmConnection('two', { models: ['claude-opus-5'] });
  const config = loadWorkspaceConfig(root())!;
  saveWorkspaceConfig(root(), { ...config, defaults: { ...config.defaults, model: 'pi/far-1' } });
  // The first chat takes 'pi/far-1' from the workspace, the second brings its own. Both are
  // created while 'one' is the default.
  const ids = [await create(), await create({ model: 'pi/claude-opus-5' })];
  setDefaultLlmConnection('two');
  for (const id of ids) await engine.ask(id, 'Hello');
  // 'pi/far-1' has no match on 'two' and is dropped; 'pi/claude-opus-5' is found there under the
  // name 'claude-opus-5'. The agent must be built with the fitted model, not the earlier one.
  expect(engine.agents.map(({ config: built }) => built?.session?.model)).toEqual([undefined, 'claude-opus-5']);
  expect(ids.map((id) => listed(id).model)).toEqual([undefined, 'claude-opus-5']);
});

it("begins with the workspace's model, unless the chat has its own or another connection", async () => {
  addConnections();
  const config = loadWorkspaceConfig(root())!;
  saveWorkspaceConfig(root(), { ...config, defaults: { ...config.defaults, model: 'cheap' } });
  const wishes = [{}, { llmConnection: 'one' }, { llmConnection: 'two' }, { model: 'own' }];
  const ids = await Promise.all(wishes.map(create));
  // The workspace's model belongs to its default connection 'one'. Naming 'one' therefore still
  // gives 'cheap', while 'two' gets no model.
  expect(ids.map((id) => listed(id).model)).toEqual(['cheap', 'cheap', undefined, 'own']);
  for (const id of ids) await engine.manager.updateSessionModel(id, engine.workspaceId, null);
  // Taking the choice back follows the same rule as creating: the chat with 'own' falls to
  // 'cheap', and the one on 'two' stays without.
  expect(ids.map((id) => listed(id).model)).toEqual(['cheap', 'cheap', undefined, 'cheap']);
});

it('keeps a chat without a folder free of a usual one that has gone, also after a restart', async () => {
  const config = loadWorkspaceConfig(root())!;
  // The folder 'gone' is never made, so the default fails the check when the session is created.
  saveWorkspaceConfig(root(), { ...config, defaults: { ...config.defaults, workingDirectory: join(root(), 'gone') } });
  const id = await create();
  await engine.close();
  engine = await start();
  // The workspace still names the folder, so loading the session must not fill it in again.
  expect(engine.manager.getSessionWorkingDirectory(id)).toBeUndefined();
});

it('runs an automation without its new label while the label file has a mistake', async () => {
  mkdirSync(join(root(), 'labels'), { recursive: true });
  // JSON that breaks off in the middle, so that no label can be read from the file.
  writeFileSync(join(root(), LABEL_CONFIG_FILE), '{ "labels": [');
  const input = { workspaceId: engine.workspaceId, workspaceRootPath: root(), prompt: 'Go', labels: ['nightly'] };
  const { sessionId } = await engine.manager.executePromptAutomation(input);
  // The automation's session exists all the same, only without 'nightly'.
  expect(listed(sessionId).labels).toEqual([]);
});

it('previews a new chat as it will after a restart', async () => {
  const id = await create();
  // Both the edit block and the skill mention have to go from the preview, leaving only the user's
  // own words.
  await engine.ask(id, '<edit_request>\nrules</edit_request>[skill:My Space:tidy] Tidy up');
  await engine.manager.flushAllSessions();
  const live = listed(id).preview;
  await engine.close();
  engine = await start();
  expect([live, listed(id).preview]).toEqual(['Tidy up', 'Tidy up']);
});

it('reads the skills of a working folder anew when it is chosen', async () => {
  const folder = join(root(), 'project');
  const slugs = () => loadAllSkills(root(), folder).map(({ slug }) => slug);
  // This first reading lets the cache take in the folder without the skill; otherwise the last
  // check would pass even if nothing were cleared.
  expect(slugs()).not.toContain('new');
  mkdirSync(join(folder, '.agents/skills/new'), { recursive: true });
  writeFileSync(join(folder, '.agents/skills/new/SKILL.md'), '---\nname: New\ndescription: New\n---\n');
  engine.manager.updateWorkingDirectory(await create(), folder);
  expect(slugs()).toContain('new');
});

it('moves a fresh session whole, and of a running one only what comes next', async () => {
  const id = await create();
  // A folder that doesn't exist is reported as an event and does not reject the call.
  await engine.manager.updateWorkingDirectory(id, join(tmpdir(), 'not-there'));
  expect((await engine.heard('working_directory_error', id)).error).toContain('Directory not found');
  await engine.manager.updateWorkingDirectory(id, tmpdir());
  await engine.ask(id, 'Hello');
  // The session's own folder serves as a second directory that surely exists and differs from the
  // first.
  await engine.manager.updateWorkingDirectory(id, getSessionPath(root(), id));
  await engine.manager.flushAllSessions();
  // `sdkCwd` stays where the conversation began, while `workingDirectory` follows the latest
  // choice.
  expect(loadSession(root(), id)).toMatchObject({ sdkCwd: tmpdir(), workingDirectory: getSessionPath(root(), id) });
  expect(engine.agents[0]!.calls).toContain(`updateWorkingDirectory ${getSessionPath(root(), id)}`);
});

it('refuses annotations that are too many, too large or of another message', async () => {
  const id = await create();
  await engine.ask(id, 'Hello');
  const messageId = (await engine.manager.getSession(id))!.messages[1]!.id;
  // By default the source names a wrong session but the right message, which is accepted.
  const annotation = (name: string, more = {}, source = { sessionId: 'elsewhere', messageId }) =>
    ({
      id: name,
      schemaVersion: 1,
      target: { source, selectors: [{ type: 'text' }] },
      ...more,
    }) as never as AnnotationV1;
  const add = (entry: AnnotationV1) => engine.manager.addMessageAnnotation(id, messageId, entry);
  const kept = async () => (await engine.manager.getSession(id))!.messages[1]!.annotations ?? [];
  // Fills the message up to its limit: 200 are kept and the next one is refused.
  for (let index = 0; index < 200; index++) await add(annotation(`a${index}`));
  await expect(add(annotation('one too many'))).rejects.toThrow('limit reached');
  // Makes room for one, so that the next two refusals come from size and message rather than from
  // the count.
  await engine.manager.removeMessageAnnotation(id, messageId, 'a0');
  await expect(add(annotation('large', { meta: { text: 'x'.repeat(40 * 1024) } }))).rejects.toThrow('too large');
  await expect(add(annotation('foreign', {}, { sessionId: id, messageId: 'other' }))).rejects.toThrow('mismatch');
  await add(annotation('last'));
  // 199 were left and 'last' makes 200, so neither refused annotation was stored.
  expect(await kept()).toHaveLength(200);
  // The wrong session id of the source was replaced by the real one.
  expect((await kept()).at(-1)).toMatchObject({ id: 'last', target: { source: { sessionId: id, messageId } } });
});

it('leaves unread what the user marked so while a window shows it, until it is opened anew', async () => {
  const { manager, workspaceId } = engine;
  const id = await create();
  const look = (shown: string | undefined) => manager.setActiveViewingSession(shown, workspaceId, 'window');
  // The window shows nothing, so the answer arrives unread.
  look(undefined);
  await engine.ask(id, 'Hello');
  look(id);
  expect(listed(id).hasUnread).toBe(false);
  // Its answer came before the window said what it shows, and was told as unread.
  expect(await engine.heard('session_metadata_changed', id)).toMatchObject({ changes: { hasUnread: false } });
  await manager.markSessionUnread(id);
  look(undefined);
  look(id);
  // Leaving and coming back does not lift the user's own mark; the explicit call below does.
  expect(listed(id).hasUnread).toBe(true);
  await manager.markSessionRead(id);
  expect(listed(id).hasUnread).toBe(false);
});

it('counts an answer as read only while some window still shows its session', async () => {
  const { manager, workspaceId } = engine;
  const ids = [await create(), await create(), await create()];
  // Windows '0' to '3' show the first, second, third and again the second session.
  for (const [window, id] of [...ids, ids[1]].entries()) manager.setActiveViewingSession(id, workspaceId, `${window}`);
  for (const window of ['1', '2']) manager.onClientDisconnected(window);
  for (const id of ids) await engine.ask(id, 'Hello');
  // With '1' and '2' gone, the second session is still shown by '3', and only the third has no
  // window left.
  expect(ids.map((id) => listed(id).hasUnread ?? false)).toEqual([false, false, true]);
});
