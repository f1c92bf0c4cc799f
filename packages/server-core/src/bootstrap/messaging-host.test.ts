/*
 * Drives the messaging host with a real session engine whose agent is a script, and with a fake
 * adapter where a chat platform would be. Most tests call startPaired, write to the chat as a user
 * would, and wait until the texts or buttons shown there tell the outcome. The script yields the
 * agent's events, or hangs on its "stopped" promise to keep a turn open. Cleanup is registered by
 * startHost, so a test closes host and engine itself only where it plays a quit.
 */
import { compacted } from '@velto/shared/agent/backend/memory-notices';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { silentLogger } from '@velto/messaging-gateway/logger';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { getSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { fakePlatforms, type FakeChatAdapter } from '@velto/test-kit/chat-platforms/fake-chat-adapter';
import { expect, it, onTestFinished } from 'vitest';
import { insist, until } from '@velto/test-kit/waiting';
import { createHeadlessPlatform } from '../platform/headless.ts';
import { startEngine, type Asked, type Script } from '../sessions/engine-fixture.ts';
import { createMessagingHost } from './messaging-host.ts';

/**
 * A whole turn: "complete" ends it, so a script that yields only text leaves its turn running.
 */
const say = (text: string): AgentEvent[] => [{ type: 'text_complete', text }, { type: 'complete' }];

/**
 * The adapter is made only when the host connects a platform, hence getChat: read too early, it
 * gives undefined.
 */
async function startHost(script: Script) {
  const engine = await startEngine(script);
  let chat!: FakeChatAdapter;
  const host = createMessagingHost(
    { sessionManager: engine.manager, platform: createHeadlessPlatform({ appVersion: '1.0.0' }) },
    { logger: silentLogger, platforms: fakePlatforms((adapter) => (chat = adapter)) },
  );
  // The host goes first, while the engine it listens to is still open.
  onTestFinished(() => host.dispose().then(engine.close));
  // No client listens here, but the call is still needed: it puts the wrapped sink into the
  // engine, through which the chats get its events.
  host.setSessionEventSink(() => {});
  return { engine, host, getChat: () => chat };
}

/** The real engine behind a fake platform, on which "ann" has paired the chat "home". */
async function startPaired(script: Script) {
  // Done here and not in startHost, so that a second startHost in one test finds the folder as the
  // first left it.
  freshConfigFolder();
  const { engine, host, getChat } = await startHost(script);
  const { manager, workspaceId } = engine;
  // Saving the token brings the adapter into being, so getChat may be called only after it.
  await host.registry.saveDiscordToken(workspaceId, 'bot.token');
  const { id } = await manager.createSession(workspaceId);
  const chat = getChat();
  await chat.write(`/pair ${host.registry.generatePairingCode(workspaceId, id, 'discord').code}`);
  return { engine, manager, host, chat, id };
}

// "First" hangs in its turn and "Second" waits behind it when both host and engine are closed. The
// second start has a new script and the same folder, and nothing is written to its chat: the
// answer can only come from what was stored.
it('answers what a chat had waiting at a quit, though nobody opens a window', async () => {
  const { chat, engine, host } = await startPaired(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  });
  await chat.write('First');
  await chat.write('Second');
  await host.dispose();
  await engine.close();
  const next = await startHost(({ message }) => say(`Re: ${message}`));
  // This takes the place of a window that opens the session: it makes the engine go on with bound
  // sessions.
  next.host.start();
  await until(() => expect(next.getChat().texts()).toContain('Re: Second'));
});

// A message is known by its id together with its time, since another bot may begin its ids anew.
it('takes a message once that a platform sends again after a crash, and what another bot has counted anew', async () => {
  const { chat, engine, id } = await startPaired(({ message }) => say(`Re: ${message}`));
  // Four deliveries, three messages: the second repeats id 6 at 1000 and is dropped, 7 is new, and
  // 6 at 9000 is new as well because its time differs.
  const written = [
    { messageId: '6', timestamp: 1000 },
    { messageId: '6', timestamp: 1000 },
    { messageId: '7', timestamp: 1000 },
    { messageId: '6', timestamp: 9000 },
  ];
  for (const message of written) await chat.write('Send it', message);
  await until(() => expect(chat.texts().filter((text) => text === 'Re: Send it')).toHaveLength(3));
  // Counted in the session too, which shows that the repeat never reached the engine, not merely
  // that it got no answer.
  const asked = (await engine.manager.getSession(id))!.messages.filter(({ role }) => role === 'user');
  expect(asked).toHaveLength(3);
});

// The write must return while the turn is still open. If it waited for the turn, the test would
// hang, as "Allow" is pressed only afterwards.
it('is done with a message while its turn waits for "Allow"', async () => {
  const { chat } = await startPaired(async function* ({ agent }) {
    const allowed = Promise.withResolvers<boolean>();
    // A promise settles once, so a second press of the button changes nothing.
    agent.respondToPermission = (_requestId, answer) => allowed.resolve(answer);
    agent.onPermissionRequest?.({ requestId: 'r1', toolName: 'Bash', command: 'make', description: 'Build' });
    yield* say(`Allowed: ${await allowed.promise}`);
  });
  await chat.write('Build it');
  await until(() => expect(chat.buttonIds()).toContain('perm:allow:r1'));
  const allow = () => chat.press('perm:allow:r1');
  await insist(allow, () => expect(chat.texts()).toContain('Allowed: true'));
});

// The script hands what the agent was asked to the test, which compares the stored file with the
// bytes sent.
it('keeps a file with its session, byte for byte', async () => {
  const asked = Promise.withResolvers<Asked>();
  const { chat, manager, id } = await startPaired((question) => (asked.resolve(question), say('Got it')));
  const localPath = join(homedir(), 'download.zip');
  // The byte 0xfe never occurs in UTF-8, so a detour through text anywhere on the way would change
  // the content.
  const bytes = Buffer.alloc(200_000, 0xfe);
  writeFileSync(localPath, bytes);
  await chat.write('', { attachments: [{ type: 'document', fileId: 'f', fileName: 'data.zip', localPath }] });

  const { storedPath } = (await asked.promise).attachments![0]!;
  // The download must be gone from its first place: the file is moved into the session, not left
  // behind twice.
  expect([readFileSync(storedPath!).equals(bytes), existsSync(localPath)]).toEqual([true, false]);
  expect((await manager.getSession(id))!.messages[0]!.attachments).toMatchObject([{ name: 'data.zip', storedPath }]);
});

// The answer comes back to the script as a message of its own, which it echoes; the turn that
// asked only waits to be stopped. "2" counts from one and so means the second option, Blue.
it('puts a question to the chat and takes a number for its option', async () => {
  const { chat } = await startPaired(async function* ({ message, agent, stopped }) {
    if (message !== 'Paint') return yield* say(message);
    const options = ['Red', 'Blue'];
    agent.onQuestionAsked?.({ requestId: 'q1', sessionId: '', question: 'Colour?', options, allowFreeText: false });
    await stopped;
  });
  await chat.write('Paint');
  await until(() => expect(chat.texts()).toContain('❓ Colour?\n\n1. Red\n2. Blue\n\nReply with a number.'));
  await chat.write('2');
  await until(() => expect(chat.texts()).toContain('The user answered your question with: Blue'));
  // The turn that asked ends without any text of the agent, and the chat must not be told of that
  // as an empty answer.
  expect(chat.texts().join()).not.toContain('nothing to say');
});

// Three turns follow one another: the plan is handed in, "/compact" runs, and the plan is carried
// out, which falls to the script's "Carried out" branch.
it('runs a plan once after its compaction, and leaves nothing for a window to resume', async () => {
  const plan = join(homedir(), 'plan.md');
  writeFileSync(plan, '# Plan');
  let windowMayResume: Promise<boolean> | undefined;
  const { chat, manager, id } = await startPaired(async function* ({ message, agent, stopped }) {
    if (message === 'Plan it') return (await agent.onPlanSubmitted?.(plan), await stopped);
    if (message !== '/compact') return yield* say('Carried out');
    yield compacted('engine.notice.compacted');
    // Asks for the plan as a window would, right after the compaction and before the turn is
    // complete. It must get false, or both window and chat would carry the plan out.
    windowMayResume = manager.markPendingPlanExecutionDispatched(id);
    yield { type: 'complete' };
  });
  await chat.write('Plan it');
  await until(() => expect(chat.buttonIds()).toHaveLength(2));
  // The first button is skipped; the second compacts before it accepts.
  const [, compact] = chat.buttonIds();
  const compactAndAccept = () => chat.press(compact!);
  await insist(compactAndAccept, () => expect(chat.texts()).toContain('Carried out'));
  await until(() => expect(manager.getPendingPlanExecution(id)).toBeNull());
  expect(await windowMayResume).toBe(false);
});

it('lets an agent see and end the bindings of its session', async () => {
  const { engine, id } = await startPaired(() => say('Hello'));
  await engine.ask(id, 'Hello');
  const tools = getSessionScopedToolCallbacks(id) as Record<string, (...args: string[]) => unknown>;
  expect(tools.getMessagingBindingsFn!(id)).toMatchObject([{ platform: 'discord', channelId: 'home' }]);
  // The order counts: with "slack" nothing matches and 0 bindings end, then without a platform the
  // one on discord ends, giving 1.
  expect([tools.unbindMessagingChannelFn!(id, 'slack'), tools.unbindMessagingChannelFn!(id)]).toEqual([0, 1]);
});

it('loses, doubles and misdirects no answer of twenty chats, through rate limits and cut connections', async () => {
  // Three parts of some 1500 characters each. The test expects every part as a message of its own,
  // so six texts for a chat with two questions.
  const partsOf = (message: string) => [1, 2, 3].map((part) => `${message}, part ${part} ${'.'.repeat(1500)}`);
  const { chat } = await startPaired(function* ({ message }) {
    yield { type: 'tool_start', toolName: 'Read', toolUseId: message, input: {} };
    yield { type: 'tool_result', toolUseId: message, result: '', isError: false };
    yield* say(partsOf(message).join('\n\n'));
  });
  const channels = Array.from({ length: 20 }, (_, index) => `chat ${index}`);
  for (const channelId of channels) await chat.write('/new', { channelId });
  // Forgets the replies to "/new", so that only answers are compared below.
  chat.shown.length = 0;

  let calls = 0;
  let refusals = 0;
  // Every 7th call is refused with a wait of 10 ms, and every 45th first cuts the connection for
  // 20 ms; call 315 suffers both.
  chat.beforeCall = async () => {
    const call = ++calls;
    // Yields to the event loop, so that calls for different chats mix.
    await new Promise(setImmediate);
    if (call % 45 === 0) {
      chat.setStatus({ state: 'connecting' });
      setTimeout(() => chat.setStatus({ state: 'connected' }), 20);
    }
    if (call % 7 !== 0) return;
    refusals++;
    throw Object.assign(new Error('429: Too Many Requests'), { retryAfterMs: 10 });
  };
  const questionsOf = (channelId: string) => [`First of ${channelId}`, `Second of ${channelId}`];
  // All forty questions are written at once, and yet the two of one chat must be answered in their
  // order.
  await Promise.all(
    channels.flatMap((channelId) => questionsOf(channelId).map((text) => chat.write(text, { channelId }))),
  );

  // Comparing whole lists per chat catches a lost, doubled, swapped or misdirected part alike.
  await until(() => {
    for (const channelId of channels) expect(chat.texts(channelId)).toEqual(questionsOf(channelId).flatMap(partsOf));
  });
  // Proves that the limits really struck: 120 messages at one call each need at least 139 calls,
  // of which 19 are refused.
  expect(refusals).toBeGreaterThan(15);
});

// Free text is allowed here, so "2" would pass as an answer in itself; "Blue" shows that it was
// taken as a number.
it('takes a number for its option from a chat that was bound after the question', async () => {
  const { chat, engine, manager, host } = await startPaired(async function* ({ message, agent, stopped }) {
    if (message !== 'Paint') return yield* say(message);
    agent.onQuestionAsked?.({
      requestId: 'q1',
      sessionId: '',
      question: 'Colour?',
      options: ['Red', 'Blue'],
      allowFreeText: true,
    });
    await stopped;
  });
  // A second session, asked before any chat is bound to it. Pairing then moves the chat "home"
  // over from its first session, and the open question must follow.
  const { id } = await manager.createSession(engine.workspaceId);
  await manager.sendMessage(id, 'Paint');
  await chat.write(`/pair ${host.registry.generatePairingCode(engine.workspaceId, id, 'discord').code}`);
  await until(() => expect(chat.texts().join()).toContain('Colour?'));
  await chat.write('2');
  await until(() => expect(chat.texts()).toContain('The user answered your question with: Blue'));
});

// "Long work" hangs, "And then this" waits behind it, and "/stop" ends the one and takes back the
// other.
it('tells a chat of what it wrote that a stop took back, and the other chats of the stop', async () => {
  const { chat, host, engine, id } = await startPaired(async function* ({ message, stopped }) {
    if (message === 'Long work') await stopped;
    else yield* say(message);
  });
  const other = { channelId: 'other' };
  // Both chats are now bound to the same session.
  await chat.write(`/pair ${host.registry.generatePairingCode(engine.workspaceId, id, 'discord').code}`, other);
  for (const text of ['Long work', 'And then this', '/stop']) await chat.write(text);
  await until(() => expect(chat.texts().join()).toMatch(/Stopped before .*And then this/s));
  const stopped = '⏹ Stopped before the agent had finished answering.';
  await until(() => expect(chat.texts('other')).toContain(stopped));
  // The chat that wrote gets the fuller notice in place of the plain one, not both.
  expect(chat.texts()).not.toContain(stopped);
});

it('tells a chat that waits for an answer when the application quits', async () => {
  const { chat, host } = await startPaired(async function* ({ stopped }) {
    yield { type: 'tool_start', toolName: 'Read', toolUseId: 't', input: {} };
    await stopped;
  });
  await chat.write('Long work');
  // Waiting for the tool's line makes sure that the turn is under way before the quit.
  await until(() => expect(chat.texts().at(-1)).toBe('🔧 Read…'));
  await host.dispose();
  // Read without waiting: dispose may resolve only when the notice has been sent.
  expect(chat.texts().at(-1)).toContain('closed before the agent had finished');
});
