/*
 * Runs chats through an engine whose agents follow a script, and checks which agent is built, with
 * what config, and which calls reach it. A test makes sessions through the manager, warms them or
 * asks them something, then reads the outcome from the list of agents, the stored messages or the
 * emitted events. Where a test needs an agent to behave differently, engine.onAgent alters it as
 * it is made, for example so that its sign-in hangs or fails.
 */
import { tmpdir } from 'node:os';
import { addLlmConnection, deleteLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { quote } from '@velto/shared/i18n/say';
import { startEngine, type TestEngine } from '../engine-fixture.ts';

let engine: TestEngine;
beforeEach(async () => {
  freshConfigFolder();
  // Started after the config folder is renewed, so that connections added by one test are not
  // there in the next.
  engine = await startEngine(() => [{ type: 'text_complete', text: 'Yes' }, { type: 'complete' }]);
});
afterEach(() => engine.close());

it('gives an agent what was chosen while it was being built', async () => {
  const { manager, workspaceId, agents } = engine;
  const signedIn = Promise.withResolvers<void>();
  engine.onAgent = (agent) => (agent.postInit = () => signedIn.promise);
  const { id } = await manager.createSession(workspaceId, { permissionMode: 'allow-all' });
  // Not awaited: warming runs through postInit, which stays pending until signedIn resolves
  // further down.
  void manager.warmSession(id);
  // The runtime waits 200 ms before it builds, so the test polls until the agent exists and its
  // build hangs in postInit.
  await vi.waitFor(() => expect(agents).toHaveLength(1));
  await manager.setSessionPermissionMode(id, 'safe');
  await manager.setSessionThinkingLevel(id, 'high');
  manager.updateWorkingDirectory(id, tmpdir());
  // Asked while the build is pending, so this message has to join that build instead of starting a
  // second one.
  const answer = engine.ask(id, 'Hello');
  signedIn.resolve();
  await answer;
  const chosen = ['setPermissionMode safe', 'setThinkingLevel high', `updateWorkingDirectory ${tmpdir()}`];
  // The settings are applied once, after postInit and before the process starts. The exact list
  // would also show a setting that came twice or only after the chat had begun.
  expect(agents[0]!.calls).toEqual([...chosen, 'startProcess', 'chat Hello']);
});

it('does not answer on a connection that was left while the agent was being built', async () => {
  const { manager, workspaceId, agents } = engine;
  for (const slug of ['first', 'second']) {
    addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'api_key', createdAt: 0 });
  }
  const signedIn = Promise.withResolvers<void>();
  engine.onAgent = (agent) => (agent.postInit = () => signedIn.promise);
  const { id } = await manager.createSession(workspaceId, { llmConnection: 'first' });
  void manager.warmSession(id);
  await vi.waitFor(() => expect(agents).toHaveLength(1));
  // The build took its signatures from 'first' before it hung. Once it ends, getOrCreate compares
  // them with 'second', disposes the agent and goes round its loop again.
  await manager.setSessionConnection(id, 'second');
  const answer = engine.ask(id, 'Hello');
  signedIn.resolve();
  await answer;
  // Two agents were made, and only the one built for 'second' was given the message.
  expect(agents.map(({ calls }) => calls.includes('chat Hello'))).toEqual([false, true]);
});

it.each([
  ['leaves the model of a removed connection behind', 'pi/far-1', undefined],
  ['asks for the model of a removed connection by its name on the next', 'pi/claude-opus-5', 'claude-opus-5'],
])('%s, in its chats and in the workspace that had chosen it', async (_what, model, kept) => {
  const { manager, workspaceId, agents } = engine;
  const { rootPath } = manager.getWorkspaces()[0]!;
  const far = { slug: 'far', name: 'Far', models: [model], piAuthProvider: 'openrouter' };
  const claude = { slug: 'claude', name: 'Claude', models: ['claude-opus-5'] };
  addLlmConnection({ ...far, providerType: 'pi', authType: 'api_key' });
  addLlmConnection({ ...claude, providerType: 'anthropic', authType: 'api_key' });
  saveWorkspaceConfig(rootPath, {
    ...loadWorkspaceConfig(rootPath)!,
    defaults: { defaultLlmConnection: 'far', model },
  });
  const { id } = await manager.createSession(workspaceId, { llmConnection: 'far' });
  await engine.ask(id, 'Hello');
  // The session and the workspace defaults both still name 'far' from here on.
  deleteLlmConnection('far');
  // This message is refused and only records which connection was offered, so no agent is built
  // for it. The next message counts as consent and moves the chat to 'claude'.
  await engine.ask(id, 'Go on');
  await engine.ask(id, 'Yes, on the other one');
  // New chats must cope as well, whether they take the workspace's stale default or are handed the
  // removed connection outright. Binding to a task passes the same stale pair once more and must
  // not bring the old model back.
  for (const options of [{}, { llmConnection: 'far', model }]) {
    const next = await manager.createSession(workspaceId, options);
    await engine.ask(next.id, 'Hello');
    await manager.bindExistingSessionToTask(next.id, 'task', { llmConnection: 'far', model });
    expect((await manager.getSession(next.id))!.model).toBe(kept);
  }
  // Four agents for five messages: the first on 'far', then the consented one and one for each new
  // chat. With 'pi/claude-opus-5' the last three get 'claude-opus-5'; with 'pi/far-1' they get no
  // model of their own.
  expect(agents.map(({ config }) => config?.session?.model)).toEqual([model, kept, kept, kept]);
});

it('answers by the instructions of the project that a chat was moved to', async () => {
  const { manager, workspaceId, agents } = engine;
  const { id } = await manager.createSession(workspaceId, { projectId: 'old' });
  await engine.ask(id, 'Hello');
  // The project id is part of the restart signature, so the next message disposes the first agent
  // and builds another.
  await manager.setSessionProjectId(id, 'new');
  await engine.ask(id, 'And now?');
  // Looked up by its message, because the agent of the first turn is still in the list.
  const asked = agents.find(({ calls }) => calls.includes('chat And now?'));
  expect(asked?.config?.session?.projectId).toBe('new');
});

it('asks for the successor of a model that was retired since the chat began', async () => {
  const { manager, workspaceId, agents } = engine;
  addLlmConnection({ slug: 'claude', name: 'Claude', providerType: 'anthropic', authType: 'api_key', createdAt: 0 });
  const options = { llmConnection: 'claude', model: 'claude-opus-4-6' };
  const { id } = await manager.createSession(workspaceId, options);
  await engine.ask(id, 'Hello');
  // The session was created with 'claude-opus-4-6', yet the config that reaches the agent already
  // names the successor.
  expect(agents[0]!.config?.session?.model).toBe('claude-opus-4-8');
});

it('starts an agent ahead only for the last of many chats that are made at once', async () => {
  const { manager, workspaceId, agents } = engine;
  const chats = await Promise.all(Array.from({ length: 9 }, () => manager.createSession(workspaceId)));
  // Each warming makes its chat the expected one and then waits 200 ms. By then the ninth has
  // replaced the other eight, which return without building.
  await Promise.all(chats.map(({ id }) => manager.warmSession(id)));
  expect(agents.map(({ config }) => config?.session?.id)).toEqual([chats.at(-1)!.id]);
});

it('asks for a connection where there is none', async () => {
  const { manager, workspaceId } = engine;
  // Without a connection, a failed sign-in becomes the hint to connect a model, not a sign-in
  // error.
  engine.onAgent = (agent) => (agent.postInit = () => Promise.resolve({ authInjected: false }));
  const { id } = await manager.createSession(workspaceId);
  await engine.ask(id, 'Hello');
  expect((await manager.getSession(id))?.messages.at(-1)?.content).toMatch(/^No model is connected yet/);
});

it.each([
  ['signed out', 'reauth', ''],
  ['offline', undefined, 'token'],
])('offers to sign in where that helps: %s', async (authWarning, action, accessToken) => {
  const { manager, workspaceId } = engine;
  engine.onAgent = (agent) => (agent.postInit = () => Promise.resolve({ authInjected: false, authWarning }));
  addLlmConnection({ slug: 'max', name: 'Max', providerType: 'anthropic', authType: 'oauth' });
  await getCredentialManager().setLlmOAuth('max', { accessToken });
  // Registered before the assertions, so the credentials go even when the test fails.
  onTestFinished(() => getCredentialManager().deleteLlmCredentials('max'));
  const { id } = await manager.createSession(workspaceId, { llmConnection: 'max' });
  await engine.ask(id, 'Hello');
  const { content, errorOriginal, errorActions } = (await manager.getSession(id))!.messages.at(-1)!;
  // When signed out, the message has its own wording and keeps the warning in errorOriginal. When
  // offline, the stored token still counts as a sign-in, so the warning itself is the content and
  // no action is offered.
  expect([errorOriginal ?? content, errorActions?.[0]?.action]).toEqual([authWarning, action]);
});

it('does not show a chat as ended whose sign-in could not be renewed within a turn', async () => {
  const { manager, workspaceId } = engine;
  engine.onAgent = (agent) => {
    // Kept before it is replaced, since the new chat hands over to it and would otherwise call
    // itself.
    const { chat } = agent;
    agent.chat = async function* (...asked) {
      agent.onBackendAuthRequired?.(quote<string>('Not renewed'));
      yield* chat(...asked);
    };
  };
  const { id } = await manager.createSession(workspaceId);
  await engine.ask(id, 'Hello');
  const told = engine.events(id).filter((event) => JSON.stringify(event).includes('Not renewed'));
  // The match also fixes the length: one warning, and no error event that carries the same words.
  expect(told).toMatchObject([{ type: 'info', level: 'warning' }]);
});
