/*
 * Runs one long scenario against a real server process, with a scripted model in place of the real
 * one. Two clients edit the same canvas while blocks run and the assistant adds a step; then one
 * connection is cut and the whole server is killed. Later parts move a scheduled frame to another
 * canvas and call a colleague into a chat. Each part builds on the state the former one left, so
 * their order matters.
 */
import { applyCanvasChanges, canvasChanges, emptyHistory, remember, stepBack } from '@velto/shared/air/spec';
import type { AirBlock, AirBlockOutput, AirCanvas } from '@velto/shared/air/spec';
import type { Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { Responder } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, it, onTestFinished, vi } from 'vitest';

const card = (id: string): AirBlock => ({ id, x: 0, y: 0, prompt: id, enabled: true, status: 'idle', createdAt: 0 });
const adding = (canvas: AirCanvas, id: string) => ({ ...canvas, blocks: [...canvas.blocks, card(id)] });
const eventually = (check: () => Promise<void>) => vi.waitFor(check, { timeout: 60_000, interval: 100 });

/**
 * The whole message history is searched, so the order of the checks decides. 'Add a step' is
 * answered with a tool call first; once the history holds a tool_result, the same conversation
 * gets plain text, which ends the turn instead of adding steps forever.
 */
const respond: Responder = ({ body }) => {
  const said = JSON.stringify(body.messages);
  if (said.includes('Answer the next message as Ada. Reviews code')) return { text: 'Ada here.' };
  if (said.includes('endless-block')) return { text: 'An answer that never comes to its end', stallAfter: 3 };
  if (!said.includes('Add a step') || said.includes('tool_result')) return { text: 'Answered.' };
  return { tools: [{ name: 'mcp__session__edit_canvas', input: { edits: [{ op: 'add_step', prompt: 'its' }] } }] };
};

it('loses no edit and no answer among two windows, the assistant, a cut and a kill', async () => {
  const home = makeTestHome();
  const model = await startFakeAnthropic(respond);
  await seedConnection(home, model.url);
  let server = await startTestServer(home);
  let [one, two] = [await server.connect(), await server.connect()];
  // The callback reads `one`, `two` and `server` when the test ends, so it closes the replacements
  // made after the cut and the kill, not the first ones.
  onTestFinished(async () => {
    for (const client of [one, two]) client.destroy();
    await server.stop();
    await model.close();
    home.dispose();
  });
  const [{ id: workspaceId }] = (await one.invoke('workspaces:get')) as [{ id: string }];
  const empty = (await one.invoke('air:createCanvas', workspaceId, '')) as AirCanvas;
  const ask = <T = AirCanvas>(client: typeof one, name: string, ...args: unknown[]) =>
    client.invoke(`air:${name}`, workspaceId, empty.id, ...args) as Promise<T>;
  const states = async () => (await ask(one, 'getCanvas')).blocks.map(({ prompt, status }) => `${prompt} ${status}`);

  // `seen` stays the state from before the assistant's step. Later edits are computed against it,
  // as by a window that has not caught up.
  const seen = await ask(one, 'changeCanvas', canvasChanges(empty, adding(adding(empty, 'quick'), 'endless-block')));
  await Promise.all([ask(one, 'runBlock', 'quick'), ask(two, 'runBlock', 'endless-block')]);
  await ask(one, 'askAssistant', 'Add a step');
  const mistake = { before: seen, after: adding(seen, 'mistake') };
  // Only the difference is sent, so the assistant's step, which `seen` lacks, is not taken for a
  // removal.
  await ask(one, 'changeCanvas', canvasChanges(mistake.before, mistake.after));
  // The line is cut with a change on its way, so the window sends it again.
  const unsure = canvasChanges(seen, adding(seen, 'theirs'));
  // The call may fail or succeed, depending on how far it got before the cut. Both are accepted
  // here, so the rejection is swallowed.
  const cutOff = ask(two, 'changeCanvas', unsure).catch(() => {});
  two.destroy();
  await cutOff;
  two = await server.connect();
  // The very same changes are sent a second time. If they were applied twice, the exact list after
  // the restart would hold 'theirs' twice.
  await ask(two, 'changeCanvas', unsure);
  await eventually(async () => expect(await states()).toEqual(expect.arrayContaining(['quick done', 'its idle'])));
  const now = await ask(one, 'getCanvas');
  // The history knows only the step that added 'mistake', so stepping back from the current canvas
  // takes out that block and leaves what others added since.
  const undo = canvasChanges(now, stepBack(remember(emptyHistory(), mistake, 50), now)!.canvas);
  expect((await ask(one, 'changeCanvas', undo)).blocks).toEqual(applyCanvasChanges(now, undo).blocks);
  expect(await states()).toContain('endless-block running');

  // The kill comes while 'endless-block' is still running, so no code of the server gets to record
  // an end for it.
  await server.kill();
  for (const client of [one, two]) client.destroy();
  server = await startTestServer(home);
  one = await server.connect();
  // An exact list, sorted because block order is not the point: 'mistake' stays undone, the
  // interrupted run is back to idle, and both added steps survive.
  expect((await states()).toSorted()).toEqual(['endless-block idle', 'its idle', 'quick done', 'theirs idle']);
  // Just one output is expected: the partial text of 'endless-block' must not count as an answer.
  expect(await ask<AirBlockOutput[]>(one, 'readBlockOutputs')).toMatchObject([{ blockId: 'quick', text: 'Answered.' }]);

  // A frame takes its schedule along to another canvas.
  const restarted = await ask(one, 'getCanvas');
  const frames = [{ id: 'daily', blockIds: ['quick'], createdAt: 0 }];
  await ask(one, 'changeCanvas', canvasChanges(restarted, { ...restarted, frames }));
  // The first action names the frame made above; 'another' names none, so its half of the test run
  // has to fail.
  const actions = ['daily', 'another'].map((group) => ({ type: 'air', canvas: empty.id, group }));
  // The cron line means 09:00 on 1 January, and the automation is disabled too, so the run below
  // comes from the explicit test call.
  await one.invoke('automations:create', workspaceId, 'SchedulerTick', { cron: '0 9 1 1 *', enabled: false, actions });
  expect(await one.invoke('automations:test', { workspaceId, actions })).toMatchObject({
    actions: [{ success: true }, { success: false, stderr: expect.stringContaining('is not a group') }],
  });
  // 'quick' was already done before the restart. Comparing `ranAt` with the earlier `updatedAt`
  // tells the new run from the old one.
  const isRunAgain = ({ id, status, ranAt }: AirBlock) =>
    id === 'quick' && status === 'done' && ranAt! > restarted.updatedAt;
  await eventually(async () => expect((await ask(one, 'getCanvas')).blocks.some(isRunAgain)).toBe(true));
  const target = (await one.invoke('air:createCanvas', workspaceId, '')) as AirCanvas;
  // 'quick' is the frame's sole block, so the frame goes with it. The first action must then point
  // to the new canvas, while the second keeps the old one.
  await ask(one, 'moveBlocksToCanvas', target.id, ['quick']);
  expect(await one.invoke('automations:get', workspaceId)).toMatchObject({
    automations: { SchedulerTick: [{ actions: [{ canvas: target.id }, { canvas: empty.id }] }] },
  });

  // A colleague who is called into a chat answers once, and its briefing is not seen.
  await one.invoke('colleagues:create', workspaceId, { name: 'Ada', role: 'Reviews code' });
  const chat = (await one.invoke('sessions:create', workspaceId, { name: 'Chat' })) as Session;
  await one.invoke('sessions:sendMessage', chat.id, '[colleague:ada] Hello');
  await eventually(async () => {
    // The exact list proves three things at once: the turn is over, Ada answered a single time,
    // and no briefing shows up as a message of its own.
    const { messages, isProcessing } = (await one.invoke('sessions:getMessages', chat.id)) as Session;
    expect([isProcessing, ...messages.map(({ content }) => content)]).toEqual([
      false,
      '[colleague:ada] Hello',
      'Ada here.',
    ]);
  });
});
