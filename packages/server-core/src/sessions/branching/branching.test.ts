/*
 * Drives the creation of branches through a real engine whose agent is replaced by a generator,
 * and at the end calls `planFork` alone. Most tests let `parentOn` build a parent with two turns
 * in two conversations, then branch from one of its messages and look at the anchor of the fork,
 * at the messages left to seed, or at the refusal. `engine` and `conversationId` are shared and
 * set anew before each test; a test that restarts the engine assigns `engine` again, so that the
 * closing step reaches the running one.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { addLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import type { StoredMessage } from '@velto/shared/sessions/types';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startEngine, type TestEngine } from '../engine-fixture.ts';
import { planFork } from './plan-fork.ts';

let engine: TestEngine;
let conversationId: string;

const start = () =>
  startEngine(function* ({ message, agent }) {
    // Read anew in each turn, so assigning `conversationId` between two questions looks like an
    // agent that has lost its conversation and begun another.
    agent.config?.onSdkSessionIdUpdate?.(conversationId);
    // The id is derived from the question: the reply to "a" is `uuid-a`, which the expected
    // `branchFromSdkTurnId` refers to.
    yield { type: 'text_complete', text: `Re ${message}`, sdkMessageUuid: `uuid-${message}` };
    yield { type: 'complete' };
  });

beforeEach(async () => {
  freshConfigFolder();
  // `parentOn` leaves this at "second".
  conversationId = 'first';
  engine = await start();
  const connection = { name: 'A', authType: 'api_key', createdAt: 0 } as const;
  addLlmConnection({ ...connection, slug: 'claude', providerType: 'anthropic' });
  addLlmConnection({ ...connection, slug: 'pi', providerType: 'pi', piAuthProvider: 'openai' });
  // Differs from `pi` in `piAuthProvider` alone, which is enough for a branch between the two to
  // be refused.
  addLlmConnection({ ...connection, slug: 'other-pi', providerType: 'pi', piAuthProvider: 'google' });
});
afterEach(() => engine.close());

const create = (options: CreateSessionOptions) => engine.manager.createSession(engine.workspaceId, options);

/** Turn "a", then turn "b" in a new conversation, as after a lost one. */
async function parentOn(llmConnection: string) {
  const { id } = await create({ llmConnection, name: 'Parent', projectId: 'garden' });
  await engine.ask(id, 'a');
  conversationId = 'second';
  await engine.ask(id, 'b');
  const { messages } = (await engine.manager.getSession(id))!;
  // Index 0 is the question "a", 1 its reply, 2 the question "b" and 3 its reply. So 1 lies in the
  // conversation "first" and 3 in "second".
  const at = (index: number) => ({ llmConnection, branchFromSessionId: id, branchFromMessageId: messages[index]!.id });
  return { id, at };
}

it('forks the conversation that holds the reply, and seeds a later question once, also after a restart', async () => {
  const { at } = await parentOn('claude');
  // The cut falls on the question "b", after the last reply of "first". The fork can reach no
  // further than `uuid-a`, and "b" is left over as the seed.
  const branch = await create(at(2));
  expect(branch).toMatchObject({ messageCount: 3, branchFromSdkSessionId: 'first', branchFromSdkTurnId: 'uuid-a' });
  expect(branch.projectId).toBe('garden');
  // After the restart the seed has to come from what was stored, not from memory.
  await engine.close();
  engine = await start();
  await engine.manager.getSession(branch.id);
  await engine.manager.warmSession(branch.id);
  const config = engine.agents[0]!.config!;
  expect(config.getBranchSeedMessages?.()).toEqual([{ type: 'user', content: 'b' }]);
  config.markBranchSeedApplied?.();
  expect(config.getBranchSeedMessages?.()).toEqual([]);
});

it('keeps its folder and the files that its messages name when the parent is deleted, and gets no later ones', async () => {
  const { id } = await create({ llmConnection: 'claude', name: 'Parent' });
  const attachmentsOf = (sessionId: string) => join(engine.manager.getSessionPath(sessionId)!, 'attachments');
  // In a replacement string `$&` would stand for the matched text, and a space could be taken for
  // the end of the path; the name has to survive as it is.
  for (const name of ['early $& one.txt', 'late.txt']) {
    writeFileSync(join(attachmentsOf(id), name), name);
    await engine.ask(id, join(attachmentsOf(id), name));
  }
  const { messages } = (await engine.manager.getSession(id))!;
  const branch = await create({
    llmConnection: 'claude',
    branchFromSessionId: id,
    branchFromMessageId: messages[1]!.id,
    workingDirectory: engine.manager.getSessionPath(id)!,
  });
  expect([branch.workingDirectory, branch.sdkCwd]).toEqual([branch.sessionFolderPath, branch.sessionFolderPath]);
  await engine.manager.deleteSession(id);
  const [question] = (await engine.manager.getSession(branch.id))!.messages;
  // The whole question is a path, so it can be opened as it stands once it points to the copy.
  expect(readFileSync(question!.content, 'utf8')).toBe('early $& one.txt');
  expect(readdirSync(attachmentsOf(branch.id))).toEqual(['early $& one.txt']);
});

it('does not fork the coding agent at an entry of a conversation that it has lost', async () => {
  const { at } = await parentOn('pi');
  // The same cut that has an anchor with `claude` gets none here, because "first" is no longer the
  // current conversation.
  expect((await create(at(1))).branchFromSdkSessionId).toBeUndefined();
  expect(await create(at(3))).toMatchObject({ branchFromSdkSessionId: 'second', branchFromSdkTurnId: 'uuid-b' });
});

it('refuses what cannot be branched, and creates nothing', async () => {
  const { at } = await parentOn('pi');
  // `at(1)` is a valid request for this parent, so each of the later entries fails for the one
  // field that it overrides.
  const refusals: [CreateSessionOptions, string][] = [
    [{ branchFromMessageId: 'm' }, 'both branchFromSessionId and branchFromMessageId'],
    [{ ...at(1), branchFromSessionId: '../x' }, 'source session ../x not found'],
    [{ ...at(1), branchFromMessageId: 'm' }, 'message m not found'],
    [{ ...at(1), llmConnection: 'claude' }, 'same provider/backend'],
    [{ ...at(1), llmConnection: 'other-pi' }, 'same provider/backend'],
  ];
  for (const [options, reason] of refusals) await expect(create(options)).rejects.toThrow(reason);
  // Without a conversation id the parent has nothing to fork, and even the valid request is
  // refused.
  engine.agents[0]!.config!.onSdkSessionIdCleared?.();
  await expect(create(at(1))).rejects.toThrow('Cannot create branch yet');
  expect(engine.manager.getSessions()).toHaveLength(1);
});

it('leaves nothing of a branch whose fork fails, and the parent as it was', async () => {
  const { id, at } = await parentOn('pi');
  await engine.manager.flushAllSessions();
  const folder = engine.manager.getSessionPath(id)!;
  const before = readFileSync(join(folder, 'session.jsonl'), 'utf8');
  const heard = engine.events(id).length;
  // Set after the parent has its agent, so it changes only the branch's. That one reports an id
  // before it throws, as a fork that breaks off halfway.
  engine.onAgent = (agent) => {
    agent.ensureBranchReady = async () => {
      agent.config?.onSdkSessionIdUpdate?.('half');
      throw new Error('No such entry');
    };
  };
  await expect(create(at(3))).rejects.toThrow('Could not create branch: No such entry');
  // Writes still pending would otherwise escape the comparison of the files below.
  await engine.manager.flushAllSessions();
  expect(engine.agents[1]!.calls).toContain('dispose');
  expect(engine.manager.getSessions()).toHaveLength(1);
  expect(readdirSync(dirname(folder))).toEqual(['.gitignore', id]);
  expect(readFileSync(join(folder, 'session.jsonl'), 'utf8')).toBe(before);
  expect(engine.events(id)).toHaveLength(heard);
});

it('runs a command in a chat whose conversation is lost, and tells that with the next message', async () => {
  await engine.close();
  const told: [string, number | undefined, number | undefined][] = [];
  engine = await startEngine(function* ({ message, agent: { config } }) {
    // The id is cleared before the lengths are read, so the command runs without a conversation
    // and must still be given no history.
    if (message === '/model fast') config?.onSdkSessionIdCleared?.();
    const seed = config?.getBranchSeedMessages?.();
    if (seed?.length) config?.markBranchSeedApplied?.();
    told.push([message, config?.getRecoveryMessages?.().length, seed?.length]);
    yield { type: 'text_complete', text: 'Fine' };
    yield { type: 'complete' };
  });
  const { id } = await create({});
  for (const message of ['a', '/model fast', 'b', 'c']) await engine.ask(id, message);
  // Before "b" stand two questions and two replies, hence 4; before "c" there are 6. The seed
  // drops to 0 once marked as applied, while the recovery messages keep growing, as this generator
  // never reports a new conversation id.
  expect(told).toEqual([
    ['a', 0, 0],
    ['/model fast', 0, 0],
    ['b', 4, 4],
    ['c', 6, 0],
  ]);
});

const said = (id: string): StoredMessage => ({ id, type: 'user', content: id });
const cleared: StoredMessage = { id: 'c', type: 'info', content: 'Forgotten', statusType: 'memory_cleared' };

it.each([
  ['seeds a chat without anchors', [said('x'), said('y')], undefined, { branchSeedFromMessageId: 'x' }],
  ['forks such a chat whole at its end', [said('x')], 'whole', { branchFromSdkSessionId: 'whole' }],
  ['keeps forgotten what was cleared', [said('a'), cleared, said('x')], undefined, { branchSeedFromMessageId: 'x' }],
])('%s', (_name, messages, wholeConversationId, expected) => {
  // Only "a" has an anchor. In the third case it lies before the clearing, where a fork would
  // bring back what was forgotten, so the seed starts at "x".
  const anchors = new Map([['a', { sdkSessionId: 's', turnId: 't' }]]);
  expect(planFork({ messages, anchors, wholeConversationId })).toEqual(expected);
});
