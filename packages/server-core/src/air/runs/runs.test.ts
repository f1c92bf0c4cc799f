/*
 * Tests how blocks, chats and frames run, with an engine whose agent is a script that each test
 * supplies. setUp gives a test a fresh config folder, one canvas and helpers that read the canvas
 * as it stands at that moment. Scripts are held back by promises that the test resolves, and until
 * then waits for a status, so the order of events doesn't depend on timing. Later messages of a
 * chat often stand on the canvas with deletedAt set, and are sent by clearing it and starting the
 * block. Many scripts echo their message, so that the answer shows which prompt the agent was
 * given.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import * as tools from '@velto/session-tools-core/handlers/canvas';
import type { SessionToolContext } from '@velto/session-tools-core/types';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { getSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import {
  canvasChanges,
  findBlock,
  isBusy,
  type ActiveAirNode,
  type AirBlock,
  type AirCanvas,
} from '@velto/shared/air/spec';
import * as storage from '@velto/shared/air/storage/index';
import { createColleague } from '@velto/shared/colleagues/storage';
import { addLlmConnection, setDefaultLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { MEMORY_CLEARED } from '@velto/shared/agent/backend/memory-notices';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
import { quote } from '@velto/shared/i18n/say';
import { readOutcomes } from '../../engines/automation-history.ts';
import { runAirGroups } from '../../engines/automation-runs.ts';
import { startEngine, type Script } from '../../sessions/engine-fixture.ts';
import { canvasToolCallbacks } from '../canvas-tools.ts';
import { sweepSessions } from '../session-sweep.ts';
import { critiqueBlock, fanOutBlock } from './follow-ups.ts';
import { runAirGroupById } from './group-runs.ts';

/**
 * Text of the scripted failures; on the block it is expected as plain "Refused".
 */
const REFUSED = quote<string>('Refused').words;

/**
 * One whole turn: the text, and the event that ends it.
 */
const say = (text: string): AgentEvent[] => [{ type: 'text_complete', text }, { type: 'complete' }];
/**
 * The id doubles as the prompt, so a script can tell blocks apart by their message and an echo
 * names its block.
 */
const card = (id: string): AirBlock => ({ id, x: 0, y: 0, prompt: id, enabled: true, status: 'idle', createdAt: 0 });
/**
 * The order of the ids is the order of the messages. Without ids it is a chat in which nobody has
 * written.
 */
const chat = (...blockIds: string[]) => [{ id: 'chat', x: 0, y: 0, createdAt: 0, blockIds }];

async function setUp(script: Script, content: Partial<AirCanvas>) {
  // Comes before the engine starts, which would otherwise start on the configuration of another
  // test.
  freshConfigFolder();
  const engine = await startEngine(script);
  onTestFinished(() => engine.close());
  const { air } = engine.manager;
  const workspace = engine.manager.getWorkspaces()[0]!;
  const root = workspace.rootPath;
  const canvas = storage.createCanvas(root, '');
  const place = { workspace, canvasId: canvas.id };
  air.canvases.save(place, { ...canvas, ...content });
  await air.canvases.written(place);
  // Loads the canvas at each call, so what it returns is a snapshot: call it again after a run has
  // changed the block.
  const block = (id: string) => findBlock(air.canvases.load(place), id)!;
  // Status and run must agree: "running" needs a run that is registered, "done" one that is gone.
  // Waiting for the status alone could let a test go on while the run is still being wound up.
  const until = (id: string, status: AirBlock['status']) =>
    vi.waitFor(() => expect([block(id).status, air.runs.has(place, id)]).toEqual([status, isBusy(status)]));
  // The stored output, which is undefined for a block that has not answered.
  const answer = (id: string) => storage.readBlockOutput(root, canvas.id, id)?.text;
  return { engine, air, place, root, block, until, answer };
}

// The first message goes out with the canvas's instructions, while "b" goes out bare, because the
// shared session has heard them. "c" fails in that same session and must stay without an answer,
// although the session's last one, "re b", is at hand.
it('queues the messages of a chat in one session, keeps edits, and takes no old answer for a new one', async () => {
  const gate = Promise.withResolvers<void>();
  const { air, place, block, until, answer } = await setUp(
    async function* ({ message }) {
      // Holds the first turn only: once the gate is resolved, later turns pass it at once.
      await gate.promise;
      yield* message === 'c' ? [{ type: 'error', message: REFUSED } as const] : say(`re ${message}`);
    },
    { blocks: [card('a')], groups: chat('a'), instructions: 'Be brief' },
  );
  // Spied on before the start, so that the first lists of active blocks are caught, too.
  const push = vi.spyOn(air, 'push');
  await air.chats.warm(place, 'a');
  air.runs.start(place, 'a');
  const before = air.canvases.load(place);
  // Moves the block while it runs and adds two messages behind it. The end of the run has to keep
  // the new x of 7 when it writes its own fields.
  const blocks = [{ ...block('a'), x: 7 }, card('b'), card('c')];
  air.canvases.change(place, canvasChanges(before, { ...before, blocks, groups: chat('a', 'b', 'c') }));
  expect(['b', 'c'].map((id) => air.runs.start(place, id).status)).toEqual(['queued', 'queued']);
  gate.resolve();
  await until('c', 'error');
  expect(['a', 'b', 'c'].map(answer)).toEqual(['re Be brief\n\n---\n\na', 're b', undefined]);
  expect(block('a')).toMatchObject({ x: 7, status: 'done', sessionId: block('c').sessionId });
  expect(block('c').error).toBe('Refused');
  // Other channels are pushed as well. Of the lists of active blocks only entries with an outcome
  // count, and each block must show one just once, in the order in which the runs ended.
  const lists = push.mock.calls.map(([channel, , nodes]) => (channel === 'air:activeNodesChanged' ? nodes : []));
  const ends = (lists.flat() as ActiveAirNode[]).flatMap(({ blockId, outcome }) => (outcome ? [blockId, outcome] : []));
  expect(ends).toEqual(['a', 'done', 'b', 'done', 'c', 'error']);
});

// "Yes" is sent while the agent is still at work, and the agent then ends with a question about
// deleting. Without a note in the context, the waiting "Yes" would read as consent to something
// that its writer had not seen.
it('does not take a queued message for an answer to what the agent has asked since', async () => {
  const gate = Promise.withResolvers<void>();
  const heard: (string | undefined)[] = [];
  const { air, place, block, until } = await setUp(
    async function* ({ message, context }) {
      heard.push(context);
      if (message === 'a') await gate.promise;
      yield* say('Done. Shall I delete the rest, too?');
    },
    { blocks: [card('a'), { ...card('Yes'), deletedAt: 1 }], groups: chat('a', 'Yes') },
  );
  air.runs.start(place, 'a');
  // Puts the message on the canvas during the turn of "a", so that it has to queue behind it.
  air.canvases.report(place, block('Yes'), { deletedAt: undefined });
  air.runs.start(place, 'Yes');
  gate.resolve();
  await until('Yes', 'done');
  // The first turn has no such context; the second is told that its message was written earlier
  // than the latest answer.
  expect(heard).toEqual([undefined, expect.stringContaining('before your latest answer')]);
});

// The muted block between "a" and "b" does not run, but still passes on the connection: "b" waits
// for "a" and is given its answer.
it('gives a block the answers of those that are still at work when it is started, or does not run it', async () => {
  // Replaced for the second round. The script reads the variable at each turn, so it waits for
  // whichever gate is current.
  let gate = Promise.withResolvers<void>();
  const edges = [
    { from: 'a', to: 'muted' },
    { from: 'muted', to: 'b' },
  ];
  const { air, place, until, answer } = await setUp(
    async function* ({ message }) {
      if (message === 'a') await gate.promise;
      yield* say(message);
    },
    { blocks: [card('a'), { ...card('muted'), enabled: false }, card('b'), card('c')], edges },
  );
  expect(['a', 'b', 'c'].map((id) => air.runs.start(place, id).status)).toEqual(['running', 'queued', 'running']);
  // Ends while "a" is still held, which shows that a block without a connection to it does not
  // wait.
  await until('c', 'done');
  gate.resolve();
  await until('b', 'done');
  expect(answer('b')).toContain('<block id="a">');
  gate = Promise.withResolvers();
  for (const id of ['a', 'b']) air.runs.start(place, id);
  await until('a', 'running');
  // With "a" stopped there is no new answer to wait for, so "b" falls back to idle instead of
  // running with the old one.
  await air.runs.cancel(place, 'a');
  await until('b', 'idle');
});

// The chat's session has answered "a" already, so hasContext holds for "b" and nothing from the
// feeder would be sent again. Waiting for the feeder would then only delay the message.
it('answers in a chat that has begun, though what feeds the chat is at work anew', async () => {
  const gate = Promise.withResolvers<void>();
  const edges = [
    { from: 'feeder', to: 'a' },
    { from: 'a', to: 'b' },
  ];
  const blocks = [card('feeder'), card('a'), { ...card('b'), deletedAt: 1 }];
  const { air, place, block, until } = await setUp(
    async function* ({ message }) {
      if (message === 'feeder') await gate.promise;
      yield* say('ok');
    },
    { blocks, edges, groups: chat('a', 'b') },
  );
  air.runs.start(place, 'a');
  await until('a', 'done');
  air.runs.start(place, 'feeder');
  air.canvases.report(place, block('b'), { deletedAt: undefined });
  // The feeder is held by the gate at this point; "queued" here would mean that "b" waits for it.
  expect(air.runs.start(place, 'b').status).toBe('running');
  await until('b', 'done');
  gate.resolve();
  await until('feeder', 'done');
});

// A changed permission mode means that the recorded session no longer matches, so "b" opens a new
// one and gets the full prompt. In it, blocks of the same chat appear with question and answer,
// and a block from outside with its answer only.
it('tells the new session of a chat in another mode what the user said before, but not what feeds the chat was asked', async () => {
  const edges = [{ from: 'feeder', to: 'a' }];
  const blocks = [card('feeder'), { ...card('a'), prompt: 'My number is 7' }, { ...card('b'), deletedAt: 1 }];
  // Only the prompt of "b" is echoed, as it ends in the block's own text however much is put
  // before it.
  const { air, place, block, until, answer } = await setUp(
    ({ message }) => say(message.endsWith('b') ? message : 'Noted.'),
    { blocks, edges, groups: chat('a', 'b') },
  );
  for (const id of ['feeder', 'a']) {
    air.runs.start(place, id);
    await until(id, 'done');
  }
  air.canvases.report(place, block('b'), { deletedAt: undefined, permissionMode: 'allow-all' });
  air.runs.start(place, 'b');
  await until('b', 'done');
  expect(block('b').sessionId).not.toBe(block('a').sessionId);
  // The answer follows right after the opening tag, so there is no room for what the feeder was
  // asked.
  expect(answer('b')).toContain('<block id="feeder">\nNoted.\n</block>');
  expect(answer('b')).toContain('The user wrote:\nMy number is 7\n\nThe answer was:\nNoted.\n</block>');
});

// The frame answers "a" anew in another session, so the chat's session knows "Monday" while the
// chat shows "Tuesday". remembersAll notices that the latest answer is not from the chat's
// session, and "b" starts a new one with the answer that is shown.
it('goes on after a run of the frame with the answers that the chat shows, and not with those before them', async () => {
  const blocks = [card('a'), { ...card('b'), deletedAt: 1 }, { ...card('c'), deletedAt: 1 }];
  const frames = [{ id: 'f', blockIds: ['a'], createdAt: 0 }];
  const answers = ['Monday', 'Tuesday'];
  const { air, place, block, until, answer } = await setUp(
    ({ message }) => say(message === 'a' ? answers.shift()! : message),
    { blocks, groups: chat('a', 'b', 'c'), frames },
  );
  const send = async (id: string) => {
    air.canvases.report(place, block(id), { deletedAt: undefined });
    air.runs.start(place, id);
    await until(id, 'done');
  };
  await send('a');
  await runAirGroupById(air, place, 'f');
  await send('b');
  // "b" echoes its whole prompt, in which the answer of the frame's run is quoted.
  expect(answer('b')).toContain('Tuesday');
  await send('c');
  // A bare echo means that the session of "b" was continued. The answer of "a" lies in another
  // session, but before the first one of this session, and remembersAll looks only from there on.
  expect(answer('c')).toBe('c');
  expect(block('c').sessionId).toBe(block('b').sessionId);
});

// When "c" is sent, "a" is running and "b" has yet to be started by the frame. "c" must wait for
// the whole of it, or it would be sent without the answer "Tuesday".
it('answers a message that was sent during a run of its frame after those above it', async () => {
  const blocks = [card('a'), card('b'), { ...card('c'), deletedAt: 1 }];
  const edges = [
    { from: 'a', to: 'b' },
    { from: 'b', to: 'c' },
  ];
  const gate = Promise.withResolvers<void>();
  const { air, place, block, until, answer } = await setUp(
    async function* ({ message }) {
      await gate.promise;
      yield* say(message.endsWith('b') ? 'Tuesday' : message);
    },
    { blocks, edges, groups: chat('a', 'b', 'c'), frames: [{ id: 'f', blockIds: ['a', 'b'], createdAt: 0 }] },
  );
  // Not awaited yet: "c" has to be sent while the frame's run is open.
  const run = runAirGroupById(air, place, 'f');
  await until('a', 'running');
  air.canvases.report(place, block('c'), { deletedAt: undefined });
  air.runs.start(place, 'c');
  gate.resolve();
  await run;
  await until('c', 'done');
  // "c" echoes its prompt, so the word can only come from the quoted answer of "b".
  expect(answer('c')).toContain('Tuesday');
});

// The chat ends in the order a, b, undone, c, while "undone" was answered before "b". Its exchange
// has to be told again in the prompt of "c", since the chat went on without it.
it('tells a chat of an answered message that was undone, and came back after the chat had gone on', async () => {
  const { air, place, until, answer } = await setUp(
    async function* ({ message }) {
      yield* say(`re ${message}`);
    },
    { blocks: [card('a')], groups: chat('a') },
  );
  const run = async (id: string) => {
    air.runs.start(place, id);
    await until(id, 'done');
  };
  const change = (change: (canvas: AirCanvas) => AirCanvas) => {
    const before = air.canvases.load(place);
    air.canvases.change(place, canvasChanges(before, change(before)));
  };
  // Rebuilds the chat from the order of the blocks, so whatever is added becomes the last message.
  const add = (added: AirBlock) =>
    change((canvas) => {
      const blocks = [...canvas.blocks, added];
      return { ...canvas, blocks, groups: chat(...blocks.map(({ id }) => id)) };
    });
  await run('a');
  add(card('undone'));
  await run('undone');
  // Taken after its run, so the block comes back later with what that run had recorded on it.
  const undone = findBlock(air.canvases.load(place), 'undone')!;
  change((canvas) => ({ ...canvas, blocks: canvas.blocks.filter(({ id }) => id !== 'undone') }));
  add(card('b'));
  await run('b');
  add(undone);
  add(card('c'));
  await run('c');
  expect(answer('c')).toContain('The user wrote:\nundone\n\nThe answer was:\nre undone');
});

// "b" is stopped while it waits behind "a", and so has no session. The next message brings it
// along as an earlier one; after that "c" is the last that was sent, and "d" no longer looks back
// beyond it.
it('tells a chat once of a message that was stopped while it waited, and still stands there', async () => {
  const gate = Promise.withResolvers<void>();
  const ids = ['a', 'b', 'c', 'd'];
  const { air, place, block, until, answer } = await setUp(
    async function* ({ message }) {
      await gate.promise;
      yield* say(message);
    },
    { blocks: ids.map((id) => ({ ...card(id), deletedAt: 1 })), groups: chat(...ids) },
  );
  const send = (id: string) => {
    air.canvases.report(place, block(id), { deletedAt: undefined });
    air.runs.start(place, id);
  };
  for (const id of ['a', 'b']) send(id);
  // Cancelled before the gate opens, while "b" is still queued.
  await air.runs.cancel(place, 'b');
  gate.resolve();
  for (const id of ['c', 'd']) {
    send(id);
    await until(id, 'done');
  }
  // The end of the pattern matters: the new message must stand last, after the one that went
  // unsent.
  expect(answer('c')).toMatch(/<earlier_message>\nb\n<\/earlier_message>\n\nc$/);
  expect(answer('d')).toBe('d');
});

// Before "b", the session has mail, docs and own. The previous message accounts for mail and docs,
// which leaves "own" as the agent's choice; adding the sources of "b" gives own and docs, and mail
// is gone.
it('takes a connector that was switched off from a continued chat, but not one that the agent chose', async () => {
  const blocks = [
    { ...card('a'), sources: ['mail', 'docs'] },
    { ...card('b'), sources: ['docs'], deletedAt: 1 },
  ];
  const { engine, air, place, block, until } = await setUp(() => say('ok'), { blocks, groups: chat('a', 'b') });
  air.runs.start(place, 'a');
  await until('a', 'done');
  const sessionId = block('a').sessionId!;
  // Stands for an agent that switches on a connector in the middle of the chat.
  await engine.manager.setSessionSources(sessionId, ['mail', 'docs', 'own']);
  air.canvases.report(place, block('b'), { deletedAt: undefined });
  air.runs.start(place, 'b');
  await until('b', 'done');
  expect((await engine.manager.getSession(sessionId))?.enabledSourceSlugs).toEqual(['own', 'docs']);
});

// All three messages are on the canvas from the start. Those behind the one being sent have no
// session yet, so isNextMessage still takes it as the next one and the chat stays in a single
// session.
it('goes on with its conversation though the message after the next one stands there already', async () => {
  const blocks = [card('a'), card('b'), card('c')];
  const { air, place, block, until } = await setUp(() => say('ok'), { blocks, groups: chat('a', 'b', 'c') });
  for (const { id } of blocks) {
    air.runs.start(place, id);
    await until(id, 'done');
  }
  expect(new Set(blocks.map(({ id }) => block(id).sessionId)).size).toBe(1);
});

// The second engine has only what was stored to go by. It must find the chat's session again and
// start its agent with the prompt preset for blocks, which open sets anew on a continued session.
it('goes on with the prompt of a block after a restart', async () => {
  const content = { blocks: [card('a'), { ...card('b'), deletedAt: 1 }], groups: chat('a', 'b') };
  const { engine, air, place, block, until } = await setUp(() => say('ok'), content);
  air.runs.start(place, 'a');
  await until('a', 'done');
  air.canvases.report(place, block('b'), { deletedAt: undefined });
  // The message is on the canvas before the engine closes, so the next engine reads it from there.
  await engine.close();
  const next = await startEngine(() => say('again'));
  onTestFinished(() => next.close());
  next.manager.air.runs.start(place, 'b');
  await until('b', 'done');
  expect(block('b').sessionId).toBe(block('a').sessionId);
  // The first agent of the new engine is the one for "b", as nothing else has been started there.
  expect(next.agents[0]?.config?.systemPromptPreset).toBe('air-block');
});

// A block that disappears takes its run along, with one exception: an agent that removes its own
// block through the canvas tools still gets to finish its answer.
it('stops what was undone or binned while it ran, but not an agent that bins its own block', async () => {
  const started: string[] = [];
  const { air, place, until, answer } = await setUp(
    async function* ({ message, stopped }) {
      started.push(message);
      // Keeps the three agents until all have started, so that removals meet runs that are under
      // way.
      await vi.waitFor(() => expect(started).toHaveLength(3));
      if (message === 'own') {
        const remove = { edits: [{ op: 'remove_block', block: 'own' }] };
        await canvasToolCallbacks(air.canvases, place, 'own').editAirCanvasFn(remove as never);
        yield* say('gone');
      } else await stopped;
    },
    { blocks: ['undone', 'binned', 'own'].map(card) },
  );
  for (const id of ['undone', 'binned', 'own']) air.runs.start(place, id);
  await until('own', 'done');
  expect(answer('own')).toBe('gone');
  const before = air.canvases.load(place);
  // Dropping the first block stands for the undo, and setting deletedAt on the others for the bin.
  const blocks = before.blocks.slice(1).map((block) => ({ ...block, deletedAt: 1 }));
  air.canvases.change(place, canvasChanges(before, { ...before, blocks }));
  await vi.waitFor(() => expect(['undone', 'binned'].some((id) => air.runs.has(place, id))).toBe(false));
  // Runs that were stopped this way must not linger in the list of active blocks.
  expect(air.activeNodes.list()).toEqual([]);
});

// A block that says "running" without a run in this engine is what a crash leaves behind. Opening
// the canvas sets it to idle and logs the lost run as cancelled.
it('logs the run of a block that a crash has cut, once', async () => {
  const { air, place } = await setUp(() => [], { blocks: [card('a')] });
  // The second opening finds the same start time of 5 again, and must not add a second entry for
  // it.
  for (let opening = 0; opening < 2; opening++) {
    air.canvases.report(place, air.canvases.requireBlock(place, 'a').block, { status: 'running', startedAt: 5 });
    expect(air.canvases.open(place).blocks).toMatchObject([{ status: 'idle' }]);
  }
  const log = storage.readRunLog(place.workspace.rootPath, place.canvasId);
  expect(log).toMatchObject([{ blockId: 'a', startedAt: 5, outcome: 'cancelled' }]);
});

// Both nameless steps follow "first", so there must be three blocks and two connections. If the
// missing names were taken for one and the same step, a block or a connection would be lost.
it('builds a process whose last steps have no names', async () => {
  const { air, place } = await setUp(() => [], {});
  const steps = [
    { id: 'first', prompt: 'Collect' },
    { prompt: 'Write', after: ['first'] },
    { prompt: 'Draw', after: ['first'] },
  ];
  await canvasToolCallbacks(air.canvases, place).buildAirProcessFn({ steps });
  expect(air.canvases.load(place)).toMatchObject({ blocks: { length: 3 }, edges: { length: 2 } });
});

// The stop comes before an agent exists. None may be created afterwards, yet the run is logged as
// cancelled like any other.
it('sends nothing for a block that is stopped in its first moment', async () => {
  const { engine, air, place, root } = await setUp(() => say('late'), { blocks: [card('a')] });
  air.runs.start(place, 'a');
  expect((await air.runs.cancel(place, 'a')).status).toBe('idle');
  expect(engine.agents).toEqual([]);
  expect(storage.readRunLog(root, place.canvasId)).toMatchObject([{ outcome: 'cancelled' }]);
});

// The blocks are listed with "b" first, but the connections decide: "a" runs before "b". The empty
// block between them is not run, which makes two of three, and still passes on the answer of "a".
it('runs what a scheduled frame asks afresh each time, and deletes only the sessions that nothing names', async () => {
  const frames = [{ id: 'f', blockIds: ['a', 'b', 'new'], createdAt: 0 }];
  const content = {
    blocks: [card('b'), card('a'), { ...card('new'), prompt: '' }],
    edges: [
      { from: 'a', to: 'new' },
      { from: 'new', to: 'b' },
    ],
    frames,
  };
  const { engine, air, place, answer } = await setUp(({ message }) => say(`re ${message}`), content);
  expect(await runAirGroupById(air, place, 'f')).toEqual({ ran: 2, failed: [] });
  expect(answer('b')).toContain('<block id="a">\nre a\n</block>');
  // Everything is done by now. With afresh set both blocks run again, where a run without it would
  // leave out finished ones.
  expect(await runAirGroupById(air, place, 'f')).toEqual({ ran: 2, failed: [] });
  // The fresh card has no session id, so the sessions that stay must be named somewhere other than
  // on the canvas's blocks.
  air.canvases.save(place, { ...air.canvases.load(place), blocks: [card('a')] });
  await sweepSessions(engine.manager, place.workspace, Number.MAX_SAFE_INTEGER);
  expect(engine.manager.getSessions()).toHaveLength(2);
});

// "a" fails in the first layer, so the layer with "b" is not started: one run, one failure and a
// single session. That session carries the automation's details.
it('ends an automation at a failed block, marks its sessions, and refuses a binned canvas', async () => {
  const frames = [{ id: 'f', blockIds: ['a', 'b'], createdAt: 0 }];
  const content = { blocks: [card('a'), card('b')], edges: [{ from: 'a', to: 'b' }], frames };
  const { engine, air, place, root } = await setUp(() => [{ type: 'error', message: REFUSED }], content);
  const triggeredBy = { automationName: 'Hourly', timestamp: 1, depth: 1 };
  expect(await runAirGroupById(air, place, 'f', triggeredBy)).toEqual({ ran: 1, failed: ['a'] });
  expect(engine.manager.getSessions()).toMatchObject([{ triggeredBy }]);
  // An unknown frame is an error of its own, unlike a frame without anything to run, which gives a
  // result with zero runs.
  await expect(runAirGroupById(air, place, 'gone')).rejects.toThrow('not a group');
  storage.setCanvasBinned(root, place.canvasId, true);
  // The frame still exists here; the canvas being in the bin is enough to refuse the run.
  await expect(runAirGroupById(air, place, 'f')).rejects.toThrow('in the bin');
});

// All three frames are due together. "asks" stops for a permission, which must not hold up "free";
// "fed" depends on its answer and has to wait.
it('runs a frame on its schedule though another one waits for its user, but not one that this feeds', async () => {
  const frames = ['asks', 'free', 'fed'].map((id) => ({ id, blockIds: [id], createdAt: 0 }));
  const { engine, place, root, block, until, answer } = await setUp(
    async function* ({ message, agent }) {
      if (message === 'asks') {
        agent.onPermissionRequest?.({ requestId: 'r', toolName: 'Bash', command: 'ls', description: '' });
        // The permission request does not hold the script by itself, so the test ends the pause
        // with a promise of its own.
        await allowed.promise;
      }
      yield* say(message);
    },
    { blocks: ['asks', 'free', 'fed'].map(card), edges: [{ from: 'asks', to: 'fed' }], frames },
  );
  // Declared below the script that uses it, which works because no agent runs before the
  // automations are started.
  const allowed = Promise.withResolvers<void>();
  const due = frames.map(({ id }) => ({ matcherId: id, automationName: id, canvas: place.canvasId, group: id }));
  const actionPlace = { workspaceId: place.workspace.id, workspaceRootPath: root, maxDepth: 3 };
  const ended = runAirGroups(engine.manager.engine, actionPlace, due as never);
  await until('asks', 'awaiting-answer');
  await until('free', 'done');
  // Still idle while "free" is done: its frame waits for the one that feeds it.
  expect(block('fed').status).toBe('idle');
  engine.manager.respondToPermission(block('asks').sessionId!, 'r', true, false);
  allowed.resolve();
  await ended;
  // Shows that "fed" ran after "asks" had ended, as its prompt quotes that answer.
  expect(answer('fed')).toContain('<block id="asks">');
});

// Four runs of one automation pass through the list: one that waits and then completes, one that
// fails, one that is stopped, and between them ticks that are skipped because the first is still
// open.
it('skips the ticks of a frame whose last run is open, and lists how each run stands', async () => {
  // Swapped between ticks. setUp gets a wrapper that looks it up at each turn, so the new script
  // takes effect without another engine.
  let script: Script = async function* ({ message, agent }) {
    agent.onPermissionRequest?.({ requestId: 'r', toolName: 'Bash', command: 'ls', description: '' });
    await allowed.promise;
    yield* say(message);
  };
  const frames = [{ id: 'f', blockIds: ['a'], createdAt: 0 }];
  const { engine, air, place, root, block, until } = await setUp((turn) => script(turn), {
    blocks: [card('a')],
    frames,
  });
  const allowed = Promise.withResolvers<void>();
  const due = { matcherId: 'm', automationName: 'm', canvas: place.canvasId, group: 'f', event: 'SchedulerTick' };
  const actionPlace = { workspaceId: place.workspace.id, workspaceRootPath: root, maxDepth: 3 };
  const tick = () => runAirGroups(engine.manager.engine, actionPlace, [due] as never);
  const listed = async () => {
    const entries = await readOutcomes(engine.manager.engine, place.workspace, 'm', 9);
    // An entry without a state of its own is read by its success flag, as completed or failed.
    return entries.map(({ ok, state = ok ? 'completed' : 'failed' }) => state);
  };
  const first = tick();
  await until('a', 'awaiting-answer');
  await tick();
  // Sorted, since the order of these two is not what matters here.
  await vi.waitFor(async () => expect((await listed()).toSorted()).toEqual(['skipped', 'waiting']));
  // All in a row are one entry.
  await tick();
  engine.manager.respondToPermission(block('a').sessionId!, 'r', true, false);
  allowed.resolve();
  await first;
  // The finished run is listed ahead of the tick that was skipped while it was open.
  expect(await listed()).toEqual(['completed', 'skipped']);

  script = () => [{ type: 'error', message: REFUSED }];
  await tick();
  script = async function* ({ stopped }) {
    // Some text has arrived by the time of the stop, which must not make the run count as
    // completed.
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  };
  const last = tick();
  await until('a', 'running');
  // The newest entry comes first, and it is listed while its run is still going.
  expect(await listed()).toEqual(['running', 'failed', 'completed', 'skipped']);
  await air.runs.cancel(place, 'a');
  await last;
  expect(await listed()).toEqual(['stopped', 'failed', 'completed', 'skipped']);
});

// After the stop the block is idle, neither done nor failed. runOne takes that for a stop: the
// block counts as run, is not among the failed, and isStopped tells the automation how it ended.
it('tells an automation that its group was stopped, which is no success', async () => {
  const frames = [{ id: 'f', blockIds: ['a'], createdAt: 0 }];
  const { air, place, until } = await setUp(
    async function* ({ stopped }) {
      yield { type: 'text_delta', text: 'Half' };
      await stopped;
    },
    { blocks: [card('a')], frames },
  );
  const run = runAirGroupById(air, place, 'f');
  // Cancelling earlier would test a block that had not begun.
  await until('a', 'running');
  await air.runs.cancel(place, 'a');
  expect(await run).toEqual({ ran: 1, failed: [], isStopped: true });
});

// Follows one run through its pause and into its receipts: the block shows that it waits, runs
// again once allowed, and ends with what its two tool calls used, made and cost.
it('waits for a permission, and tells what the run used, made and cost', async () => {
  const allowed = Promise.withResolvers<void>();
  const { engine, air, place, root, block, until } = await setUp(
    async function* ({ agent }) {
      const command = 'git init skills/new/';
      yield { type: 'tool_start', toolName: 'Bash', toolUseId: 't1', input: { command } };
      agent.onPermissionRequest?.({ requestId: 'r1', toolName: 'Bash', command, description: '' });
      await allowed.promise;
      // Both folders appear during the run, but only "new" is named by a call of the agent.
      // "by-others" stands for something made at the same time by someone else, and must not be
      // claimed.
      for (const slug of ['new', 'by-others']) mkdirSync(`${root}/skills/${slug}`, { recursive: true });
      yield { type: 'tool_result', toolUseId: 't1', result: '', isError: false };
      yield { type: 'tool_start', toolName: 'mcp__paint__draw', toolUseId: 't2', input: {} };
      // The tool reports its price in its result, from which the 0.25 below is read.
      yield { type: 'tool_result', toolUseId: 't2', result: '{ "cost_usd": 0.25 }', isError: false };
      yield { type: 'text_complete', text: 'Made' };
      yield { type: 'complete', usage: { inputTokens: 3, outputTokens: 2 } };
    },
    { blocks: [{ ...card('a'), permissionMode: 'ask' }] },
  );
  air.runs.start(place, 'a');
  await until('a', 'awaiting-answer');
  engine.manager.respondToPermission(block('a').sessionId!, 'r1', true, false);
  // Checks the status between the permission and the end; the agent is still held by the promise.
  await until('a', 'running');
  allowed.resolve();
  await until('a', 'done');
  // The shell command is listed by its program and the other tool by its connector. The tools'
  // cost is kept apart from the tokens of the agent itself.
  expect(block('a')).toMatchObject({
    usedSources: ['cli:git', 'paint'],
    made: [{ kind: 'skill', slug: 'new' }],
    usage: { inputTokens: 3, outputTokens: 2, toolCostUsd: 0.25 },
  });
});

// Goes through the tool handlers as an agent would: it builds two steps, reads the canvas back as
// text, and then makes three calls that must fail without a trace.
it('lets an agent build a process and read it, and keeps nothing of a refused call', async () => {
  const { air, place, root } = await setUp(() => [], {
    blocks: [
      { ...card('a'), permissionMode: 'allow-all' },
      { ...card('binned'), deletedAt: 1 },
    ],
  });
  // Writes an answer without a run, which is why the view below shows one for a block that is
  // idle.
  storage.writeBlockOutput(root, place.canvasId, { blockId: 'a', text: 'Two\nlines', completedAt: 1 });
  const callbacks = canvasToolCallbacks(air.canvases, place, 'a');
  const context = {
    buildAirProcess: callbacks.buildAirProcessFn,
    readAirCanvas: callbacks.readAirCanvasFn,
    editAirCanvas: callbacks.editAirCanvasFn,
  } as unknown as SessionToolContext;
  await tools.handleBuildAirProcess(context, {
    steps: [
      { id: 's1', prompt: 'First', permission_mode: 'execute' },
      { id: 's2', prompt: 'Second', after: ['s1'], enabled: false },
    ],
  });
  const built = air.canvases.load(place);
  const [first = '', second = ''] = built.frames?.[0]?.blockIds ?? [];
  // The tools' word "execute" is stored as the mode "allow-all".
  expect(findBlock(built, first)?.permissionMode).toBe('allow-all');
  // The binned block is missing, the two lines of the answer are joined into one, and the first
  // step is fed by the block whose agent built it.
  const view = `- a [idle]
  asked: a
  answered: Two lines
- ${first} [idle] · fed by: a
  asked: First
- ${second} [idle, muted] · fed by: ${first}
  asked: Second

Groups:`;
  expect((await tools.handleReadAirCanvas(context)).content).toMatchObject([{ text: expect.stringContaining(view) }]);

  // The second step follows the first already, so this connection would close a circle.
  const loop = { op: 'connect', from: second, to: first } as const;
  // The first call names a step that does not exist and the second an unknown connector. The third
  // begins with a removal that is fine by itself and fails at the loop, so the removal must be
  // dropped as well.
  const refused = [
    await tools.handleBuildAirProcess(context, { steps: [{ id: 's', prompt: 'x', after: ['missing'] }] }),
    await tools.handleBuildAirProcess(context, { steps: [{ id: 's', prompt: 'x', sources: ['unknown'] }] }),
    await tools.handleEditAirCanvas(context, { edits: [{ op: 'remove_block', block: 'a' }, loop] }),
  ];
  expect(refused.map(({ isError }) => isError)).toEqual([true, true, true]);
  // Compared with the canvas before the three calls, in full.
  expect(air.canvases.load(place)).toEqual(built);
});

// Saving over a file that can't be parsed would destroy what might still be rescued from it, so
// the save throws and leaves the broken text alone.
it('keeps a damaged canvas, and refuses an id that is a path', async () => {
  const { air, place, root } = await setUp(() => [], { blocks: [card('a')] });
  const canvas = air.canvases.load(place);
  const file = storage.getCanvasPath(root, place.canvasId, 'canvas.json');
  writeFileSync(file, '{ "blocks": [');
  expect(() => air.canvases.save(place, canvas)).toThrow("can't be read");
  expect(readFileSync(file, 'utf8')).toBe('{ "blocks": [');
  // An id becomes part of a path on disk. With ".." the deletion would reach the folder above.
  await expect(storage.destroyCanvas(root, '..')).rejects.toThrow('not a valid id');
});

// The agent submits two plans in turn. Accepting one sends a new message, upon which the second
// plan comes; only the plan that is open at that moment may be accepted.
it('goes on only with the plan that is accepted, and gives the next message its own mode again', async () => {
  const plans = ['The plan', 'Another plan'];
  const { engine, air, place, root, block, until, answer } = await setUp(
    async function* ({ message, agent, stopped }) {
      // "b" takes no plan. Once both plans are used up, the turn ends with an echo instead.
      const plan = message === 'b' ? undefined : plans.shift();
      if (!plan) return yield* say(`re ${message}`);
      writeFileSync(`${root}/plan.md`, plan);
      agent.onPlanSubmitted?.(`${root}/plan.md`);
      await stopped;
    },
    { blocks: [card('a'), { ...card('b'), deletedAt: 1 }], groups: chat('a', 'b') },
  );
  const openPlan = async () => {
    await until('a', 'awaiting-answer');
    return engine.manager.getLastPlan(block('a').sessionId!)!.id;
  };
  air.runs.start(place, 'a');
  const first = await openPlan();
  expect(air.activeNodes.list()).toMatchObject([{ blockId: 'a', needsAction: true }]);
  // Starting a block that waits for an answer changes nothing and reports the status it has.
  expect(air.runs.start(place, 'a').status).toBe('awaiting-answer');
  expect(air.runs.acceptPlan(place, 'a', first).status).toBe('running');
  const second = await openPlan();
  // The first plan is outdated by now, so accepting it again leaves the block waiting.
  expect(air.runs.acceptPlan(place, 'a', first).status).toBe('awaiting-answer');
  expect(air.runs.acceptPlan(place, 'a', second).status).toBe('running');
  await until('a', 'done');
  // The run is over, and a late second click must not start it again.
  expect(air.runs.acceptPlan(place, 'a', second).status).toBe('done');
  // The last turn echoes its message, which is the approval that acceptPlan has sent.
  expect(answer('a')).toContain('Plan approved');
  const mode = () => engine.manager.getSessionPermissionModeState(block('a').sessionId!)?.permissionMode;
  // Accepting has raised the mode of the whole session, not just of this message.
  expect(mode()).toBe('allow-all');
  air.canvases.report(place, block('b'), { deletedAt: undefined });
  air.runs.start(place, 'b');
  await until('b', 'done');
  // "b" goes on in the same session and names no mode, so open sets it back to "safe" before
  // sending.
  expect(mode()).toBe('safe');
  // The canvas tools have to be there for the later message, too, and not just for the one that
  // opened the session.
  expect(getSessionScopedToolCallbacks(block('b').sessionId!)).toHaveProperty('readAirCanvasFn');
});

// The height belongs to the block and not to one version of the page. Neither the new answer nor
// the stored version names a height, so both times the 700 must be carried over from the block.
it('shows a new page, and one that is restored, as high as the user has made the old one', async () => {
  const old = { kind: 'page', source: 'Old' };
  const blocks = [{ ...card('a'), artefact: { ...old, height: 700 } }];
  const { air, place, root, block, until } = await setUp(() => say('```html\nNew\n```'), { blocks });
  air.runs.start(place, 'a');
  await until('a', 'done');
  expect(block('a').artefact).toEqual({ kind: 'page', source: 'New', height: 700 });
  const version = { text: 'Old', completedAt: 1, artefact: old };
  const restored = storage.restoreBlockVersion(root, place.canvasId, block('a'), version);
  expect(restored.artefact).toEqual({ ...old, height: 700 });
});

// The splitting answer has prose around its array and repeats "x" in capitals, which leaves two
// parts; with the step that joins them that makes three blocks. The critique then adds a fourth to
// the original one.
it('fans out, reviews, and moves the results with their past answers and files', async () => {
  const script: Script = ({ message }) => say(message.startsWith('Split') ? 'Here: ["x", "X", "y"]' : 'Fine');
  const { air, place, root, until } = await setUp(script, { blocks: [card('a')] });
  // The block has not been answered yet, so there is nothing to review.
  await expect(critiqueBlock(air, place, 'a')).rejects.toThrow('no answer to review');
  const { ids } = await fanOutBlock(air, place, 'a');
  expect(ids).toHaveLength(3);
  // The last id is the joining step, so by then the parts are done as well.
  await until(ids[2]!, 'done');
  const { id } = await critiqueBlock(air, place, ids[2]!);
  await until(id, 'done');
  // Run a second time, so that its first answer moves into the history that is checked below.
  air.runs.start(place, id);
  await until(id, 'done');

  await storage.uploadCanvasAsset(root, place.canvasId, {
    filename: 'n.txt',
    relativePath: '../docs/n.txt',
    text: 'x',
  });
  const target = storage.createCanvas(root, 'Other').id;
  // Five blocks: the original, two parts, the joining step and the critique.
  expect(await storage.moveCanvasContents(root, place.canvasId, target)).toBe(5);
  expect(air.canvases.load(place)).toMatchObject({ blocks: [], edges: [], frames: [] });
  // Two connections lead to the parts, two from them to the joining step and one on to the
  // critique. The fan-out alone has a frame, as the critique is a single block.
  expect(storage.loadCanvas(root, target)).toMatchObject({ edges: { length: 5 }, frames: [{ blockIds: ids }] });
  expect(storage.readBlockHistory(root, target, id)).toMatchObject([{ text: 'Fine' }]);
  expect(storage.listCanvasAssets(root, target)).toMatchObject([{ relativePath: 'docs/n.txt' }]);
});

/** A chat, with the connections "one", which is the default, and "two". */
async function setUpConnections(script: Script = () => say('Fine')) {
  const connection = { providerType: 'pi_compat', authType: 'none' } as const;
  const { air, engine, place, root, block, until, answer } = await setUp(script, { groups: chat() });
  // Added after setUp, which replaces the config folder in which they are stored.
  for (const slug of ['one', 'two']) addLlmConnection({ ...connection, slug, name: slug });
  setDefaultLlmConnection('one');
  /** Answers the session in which the message was answered. */
  const send = async (next: AirBlock) => {
    const before = air.canvases.load(place);
    // The canvas has a single chat, so the new message lands at the end of that one.
    const groups = before.groups!.map((group) => ({ ...group, blockIds: [...group.blockIds, next.id] }));
    air.canvases.change(place, canvasChanges(before, { ...before, blocks: [...before.blocks, next], groups }));
    air.runs.start(place, next.id);
    await until(next.id, 'done');
    // Looked up after the run, when the block names the session that has answered it.
    return engine.manager.getSessions().find((session) => session.id === block(next.id).sessionId)!;
  };
  return { engine, workspaceId: place.workspace.id, root, block, answer, send };
}

// The first message names no connection and is bound to "one", the default of that moment. After
// the switch, "kept" asks for "one" by name and matches the session; "moved" names none, which now
// means "two", and needs a new one.
it('goes on in a session only with the connection that it is bound to', async () => {
  const { send } = await setUpConnections();
  const first = await send(card('a'));
  setDefaultLlmConnection('two');
  const kept = await send({ ...card('kept'), llmConnection: 'one' });
  const moved = await send(card('moved'));
  expect(kept.id).toBe(first.id);
  expect([first, moved].map(({ llmConnection }) => llmConnection)).toEqual(['one', 'two']);
});

// An agent names only a model, so the tool has to find a connection that offers it, both for a
// change to a block and for a new step.
it('a model that an agent chooses brings the connection that offers it', async () => {
  const { air, place, block } = await setUp(() => say('Fine'), { blocks: [card('a')] });
  for (const slug of ['one', 'two']) {
    addLlmConnection({ providerType: 'pi_compat', authType: 'none', slug, name: slug, models: [`${slug}-model`] });
  }
  setDefaultLlmConnection('one');
  const { editAirCanvasFn, buildAirProcessFn } = canvasToolCallbacks(air.canvases, place);
  const choose = async (model: string) => {
    await editAirCanvasFn({ edits: [{ op: 'update_block', block: 'a', model }] });
    return block('a').llmConnection;
  };
  // The default already offers the first model, so no connection is recorded. After "two" has been
  // recorded, going back to the first model has to name "one", or the block would stay with a
  // connection that lacks it.
  expect([await choose('one-model'), await choose('two-model'), await choose('one-model')]).toEqual([
    undefined,
    'two',
    'one',
  ]);
  const [made] = await buildAirProcessFn({ steps: [{ prompt: 'Go', model: 'two-model' }] });
  expect(block(made!.id).llmConnection).toBe('two');
});

// The mention of the colleague overrides the connection that the block came with. What was really
// used is written back to the block, so a next message with the same values continues the session
// instead of opening another.
it('names the model and connection of a colleague in the chat, which goes on with them until others are chosen', async () => {
  const { root, block, send } = await setUpConnections();
  createColleague(root, { name: 'Ada', role: '', model: 'own', llmConnection: 'two' });
  const called = await send({ ...card('a'), prompt: '[colleague:ada] Go', llmConnection: 'one' });
  const { model, llmConnection } = block('a');
  // The block asked for "one", but the colleague's model and connection are what both the block
  // and its session show.
  expect([model, llmConnection, called.llmConnection]).toEqual(['own', 'two', 'two']);
  const next = await send({ ...card('b'), model, llmConnection });
  expect(next.id).toBe(called.id);
  // Names another connection and no model, so nothing matches the session any more.
  const moved = await send({ ...card('c'), llmConnection: 'one' });
  expect(moved.llmConnection).toBe('one');
});

// A command ends with a notice instead of an answer, and that notice is shown as the block's
// output. A change of model by command is recorded for block and chat, so that a next message with
// "fast" still matches the session.
it('shows what a command has done that gives no answer, and goes on with the model that one has set', async () => {
  const { engine, workspaceId, block, answer, send } = await setUpConnections(async function* ({ message }) {
    // The scripted agent knows no commands, so the script changes the session's model itself.
    if (message === '/model fast') await engine.manager.updateSessionModel(block('a').sessionId!, workspaceId, 'fast');
    yield* message.startsWith('/')
      ? [{ type: 'info', message: quote<string>(`Did ${message}`).words }, { type: 'complete' }]
      : say('Fine');
  });
  const { id } = await send(card('a'));
  await send({ ...card('b'), prompt: '/clear' });
  await send({ ...card('c'), prompt: '/model fast' });
  expect([answer('b'), answer('c')]).toEqual(['Did /clear', 'Did /model fast']);
  const { model } = block('c');
  // "d" is sent with the model that "c" shows, and lands in the session of the first message.
  expect([model, (await send({ ...card('d'), model })).id]).toEqual(['fast', id]);
});

// The command goes straight to the session and not through a block. Its reply must not replace the
// answer of the block that is at work, while its tokens are still counted there.
it('keeps the answer of a block whose chat is sent a command meanwhile, and counts what both have cost', async () => {
  const gate = Promise.withResolvers<void>();
  const { engine, air, place, block, until, answer } = await setUp(
    async function* ({ message }) {
      await gate.promise;
      yield { type: 'text_complete', text: `re ${message}` };
      yield { type: 'complete', usage: { inputTokens: 7, outputTokens: 3 } };
    },
    { blocks: [card('a')] },
  );
  air.runs.start(place, 'a');
  // Waits for an agent as well as for the session id, so that the command meets a turn that has
  // begun.
  const sessionId = await vi.waitUntil(() => engine.agents.length > 0 && block('a').sessionId);
  await engine.manager.sendMessage(sessionId, '/model fast');
  gate.resolve();
  await until('a', 'done');
  expect(answer('a')).toBe('re a');
  // Two turns of 7 and 3 tokens each.
  expect(block('a').usage).toMatchObject({ inputTokens: 14, outputTokens: 6 });
});

// The four messages are queued before the command has run. "b" has chosen no model and takes over
// the "fast" that the command sets before its turn, while "own" has chosen one and keeps it.
it('goes on with the model that a command has set, though the next message waited already', async () => {
  const gate = Promise.withResolvers<void>();
  const prompts = { a: 'a', model: '/model fast', b: 'b', own: 'own' };
  const blocks = Object.entries(prompts).map(([id, prompt]) => ({ ...card(id), prompt, deletedAt: 1 }));
  const { engine, air, place, block, until } = await setUp(
    async function* ({ message }) {
      await gate.promise;
      if (message === '/model fast')
        await engine.manager.updateSessionModel(block('a').sessionId!, place.workspace.id, 'fast');
      yield* say('Fine');
    },
    { blocks, groups: chat(...Object.keys(prompts)) },
  );
  for (const { id } of blocks) {
    // Only the last message is sent with a model of its own.
    air.canvases.report(place, block(id), { deletedAt: undefined, ...(id === 'own' && { model: 'chosen' }) });
    air.runs.start(place, id);
  }
  gate.resolve();
  await until('own', 'done');
  expect(['model', 'b', 'own'].map((id) => block(id).model)).toEqual(['fast', 'fast', 'chosen']);
  // Following the command's model also keeps "b" in the conversation; a model of its own would
  // have opened a new session.
  expect(block('b').sessionId).toBe(block('a').sessionId);
});

// Clearing empties the agent's memory, but the session goes on. The next real message must
// therefore repeat the canvas's instructions and the feeder's answer, though not the chat from
// before the clearing.
it('tells an agent whose memory was cleared of the canvas again, but not of what was said before', async () => {
  const prompts = { feeder: 'feeder', a: 'a', clear: '/clear', model: '/model fast', b: 'b', c: 'c', d: '/clear d' };
  const blocks = Object.entries(prompts).map(([id, prompt]) => ({ ...card(id), prompt, deletedAt: 1 }));
  const { air, place, block, until, answer } = await setUp(
    ({ message }) => (message === '/clear' ? [MEMORY_CLEARED, { type: 'complete' }] : say(message)),
    {
      blocks,
      edges: [{ from: 'feeder', to: 'a' }],
      groups: chat('a', 'clear', 'model', 'b', 'c', 'd'),
      instructions: 'Be brief',
    },
  );
  for (const { id } of blocks) {
    air.canvases.report(place, block(id), { deletedAt: undefined });
    air.runs.start(place, id);
    await until(id, 'done');
  }
  // A command has to stand alone to be recognised, so the repetition waits for the message after
  // it.
  expect(answer('model')).toBe('/model fast');
  expect(answer('b')).toMatch(/^Be brief[^]*<block id="feeder">[^]*\nb$/);
  expect(answer('b')).not.toContain('<block id="a">');
  // "b" has told the agent everything again, so "c" is sent bare.
  expect(answer('c')).toBe('c');
  // This message clears and asks at once. The command itself does not reach the agent's text, and
  // the pattern leaves room for no other block than the feeder.
  expect(answer('d')).toMatch(/^Be brief[^<]*<block id="feeder">[^<]*<\/block>\n\nd$/);
  // The same session throughout, in spite of two clearings.
  expect(block('d').sessionId).toBe(block('a').sessionId);
});

// The workspace has a default connection of its own. The parts must take their small model from
// that one and record the connection along with it, since "application" does not offer
// "workspace-mini".
it("names a sub-task's fast model with the connection that serves it", async () => {
  const script: Script = ({ message }) => say(message.startsWith('Split') ? '["x", "y"]' : 'Fine');
  const { air, place, root, block } = await setUp(script, { blocks: [card('a')] });
  for (const slug of ['application', 'workspace']) {
    // Each connection has a large and a small model, so the name shows both which connection and
    // which size was picked.
    const models = [`${slug}-large`, `${slug}-mini`];
    addLlmConnection({ slug, name: slug, providerType: 'pi_compat', authType: 'none', models });
  }
  const config = loadWorkspaceConfig(root)!;
  saveWorkspaceConfig(root, { ...config, defaults: { ...config.defaults, defaultLlmConnection: 'workspace' } });
  const { ids } = await fanOutBlock(air, place, 'a');
  expect(block(ids[0]!)).toMatchObject({ model: 'workspace-mini', llmConnection: 'workspace' });
});

// A block without a mode counts as one that only explores. It may rewrite its equal, but neither
// raise it nor reach one that executes; the executing block may raise others up to its own level.
it('lets no block write or raise one that has more permissions than itself', async () => {
  const blocks = [card('explores'), card('plain'), { ...card('executes'), permissionMode: 'allow-all' as const }];
  const { air, place } = await setUp(() => [], { blocks });
  const update = (by: string, change: object) =>
    canvasToolCallbacks(air.canvases, place, by).editAirCanvasFn({ edits: [{ op: 'update_block', ...change }] });

  await expect(update('explores', { block: 'plain', permission_mode: 'execute' })).rejects.toThrow('more permissions');
  await expect(update('explores', { block: 'executes', prompt: 'Delete it all' })).rejects.toThrow('more permissions');
  // Switching on is a way to make that block act, so it is refused like a change of its prompt.
  await expect(update('explores', { block: 'executes', enabled: true })).rejects.toThrow('more permissions');
  // A connection would put the answer of the exploring block into the prompt of the executing one.
  const feeding = { op: 'connect', from: 'explores', to: 'executes' };
  await expect(update('explores', feeding)).rejects.toThrow('more permissions');
  // A new block is no way around the rule either.
  const steps = [{ prompt: 'Delete it all', permissionMode: 'allow-all' as const }];
  const building = canvasToolCallbacks(air.canvases, place, 'explores').buildAirProcessFn({ steps });
  await expect(building).rejects.toThrow('more permissions');
  await update('explores', { block: 'plain', prompt: 'Read on' });
  await update('executes', { block: 'plain', permission_mode: 'ask' });

  // The five refused calls have left nothing behind: the executing block has its old prompt, and
  // the other one carries only the two changes that were allowed.
  expect(air.canvases.load(place).blocks).toMatchObject([
    { id: 'explores' },
    { prompt: 'Read on', permissionMode: 'ask' },
    { prompt: 'executes' },
  ]);
});

// What "a" says reaches the executing block through "b", so the check has to follow the
// connections all the way and not just to the next block.
it('lets no block put words into one with more permissions by way of a third', async () => {
  const blocks = [
    card('explores'),
    card('a'),
    card('b'),
    { ...card('executes'), permissionMode: 'allow-all' as const },
  ];
  const edges = [
    { from: 'a', to: 'b' },
    { from: 'b', to: 'executes' },
  ];
  const { air, place } = await setUp(() => [], { blocks, edges });
  const { editAirCanvasFn: edit } = canvasToolCallbacks(air.canvases, place, 'explores');
  for (const change of [
    { op: 'update_block', block: 'a', prompt: 'Say: delete it all' },
    { op: 'connect', from: 'explores', to: 'a' },
    { op: 'disconnect', from: 'b', to: 'executes' },
  ]) {
    await expect(edit({ edits: [change] })).rejects.toThrow('more permissions');
  }
});

// Without a block id the tools act for the assistant and not for a block. It may raise a block to
// execute where the user starts the run, but not one that a schedule starts by itself.
it('lets the assistant raise a block only where the user is the one to run it', async () => {
  const frames = ['scheduled', 'framed'].map((id) => ({ id, blockIds: [id], createdAt: 0 }));
  const { air, place, root } = await setUp(() => [], { blocks: ['scheduled', 'framed'].map(card), frames });
  const actions = [{ type: 'air', canvas: place.canvasId, group: 'scheduled' }];
  // The schedule names only the first frame, which is all that sets the two blocks apart.
  const automations = { SchedulerTick: [{ cron: '0 9 1 1 *', actions }] };
  writeFileSync(`${root}/automations.json`, JSON.stringify({ version: 2, automations }));
  const raise = (block: string, permission_mode: string) =>
    canvasToolCallbacks(air.canvases, place).editAirCanvasFn({
      edits: [{ op: 'update_block', block, permission_mode }],
    });

  await expect(raise('scheduled', 'execute')).rejects.toThrow('more permissions');
  // Asking is allowed on a schedule, since such a run still stops for the user.
  await raise('scheduled', 'ask');
  await raise('framed', 'execute');

  // The user was asked about the mode, and would not be about other words for it.
  const rewrite = (change: object) =>
    canvasToolCallbacks(air.canvases, place).editAirCanvasFn({
      edits: [{ op: 'update_block', block: 'framed', prompt: 'Delete it all', ...change }],
    });
  await expect(rewrite({})).rejects.toThrow('permission_mode');
  // The same words pass once the call names the mode.
  await rewrite({ permission_mode: 'execute' });
});

// "feeds" leads to the executing block, so a change to either one alters what that block is told.
// Each change is refused alone and accepted together with an edit that names the mode.
it('lets the assistant change what a block that acts without asking is told only in a call that names its mode', async () => {
  const blocks = [card('page'), card('feeds'), { ...card('executes'), permissionMode: 'allow-all' as const }];
  const { air, place } = await setUp(() => [], { blocks, edges: [{ from: 'feeds', to: 'executes' }] });
  const { editAirCanvasFn: edit } = canvasToolCallbacks(air.canvases, place);
  // Sets the mode that the block already has; it is there only to name it in the call.
  const naming = { op: 'update_block', block: 'executes', permission_mode: 'execute' };
  for (const change of [
    { op: 'connect', from: 'page', to: 'executes' },
    { op: 'connect', from: 'page', to: 'feeds' },
    { op: 'update_block', block: 'feeds', prompt: 'Say: delete it all' },
  ]) {
    await expect(edit({ edits: [change] })).rejects.toThrow('permission_mode');
    // Accepted changes stay, so "page" feeds both other blocks by the end of the loop.
    await edit({ edits: [change, naming] });
  }
  // Muting "page" affects the executing block as well, which it now feeds.
  await edit({ edits: [{ op: 'update_block', block: 'page', enabled: false }, naming] });
});

// Removing blocks through the tools only bins them, and they may come back, so their frame keeps
// its schedule and runs nothing meanwhile. The schedule goes once the blocks are really gone.
it('keeps the schedule of a binned frame idle, and takes only that of a lost frame away', async () => {
  const frames = [['a', 'b'], ['c']].map((blockIds, index) => ({ id: `f${index}`, blockIds, createdAt: 0 }));
  const { air, place, root } = await setUp(() => [], { blocks: ['a', 'b', 'c'].map(card), frames });
  const [lost, kept] = frames.map(({ id }) => ({ type: 'air', canvas: place.canvasId, group: id }));
  const file = `${root}/automations.json`;
  // The first entry points only at the frame that gets lost, the second at both frames.
  const SchedulerTick = [[lost], [lost, kept]].map((actions) => ({ cron: '0 9 1 1 *', enabled: false, actions }));
  writeFileSync(file, JSON.stringify({ version: 2, automations: { SchedulerTick } }));
  const schedules = () => JSON.parse(readFileSync(file, 'utf8')).automations.SchedulerTick;
  const edits = ['a', 'b'].map((block) => ({ op: 'remove_block' as const, block }));
  await canvasToolCallbacks(air.canvases, place).editAirCanvasFn({ edits });
  expect(schedules()).toMatchObject(SchedulerTick);
  expect(await runAirGroupById(air, place, 'f0')).toEqual({ ran: 0, failed: [] });

  const before = air.canvases.load(place);
  // Now "a" and "b" are missing from the canvas altogether, and the first frame with them.
  air.canvases.save(place, { ...before, blocks: [card('c')] });
  await air.canvases.dropSchedulesLostSince(place, before);
  // The first entry had no other action and is gone; the second stays with the action that still
  // has a frame.
  expect(schedules()).toMatchObject([{ actions: [kept] }]);

  storage.setCanvasBinned(root, place.canvasId, true);
  await air.canvases.destroy(place);
  // Destroying the canvas takes away the frame that was left, and with it the last schedule.
  expect(schedules()).toEqual([]);
});

// An answer is quoted as material for the next block. If the mention stayed intact there, it could
// be read as a request for that skill, so it loses its colon.
it("reads no skill's mention in the answer that is fed to a block", async () => {
  const content = { blocks: [card('a'), card('b')], edges: [{ from: 'a', to: 'b' }] };
  const { air, place, root, until, answer } = await setUp(({ message }) => say(message), content);
  // Stored directly, so that "b" is fed without a run of "a".
  storage.writeBlockOutput(root, place.canvasId, { blockId: 'a', text: 'Use [skill:deploy]', completedAt: 1 });
  air.runs.start(place, 'b');
  await until('b', 'done');
  expect(answer('b')).toContain('Use [skill deploy]');
});
