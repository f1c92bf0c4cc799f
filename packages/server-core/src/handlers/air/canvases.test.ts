/*
 * Sends requests about canvases through started handlers, each test in a fresh configuration
 * folder, and checks the answers against what is stored. The tests cover a run that ends while a
 * change is being answered, a canvas whose JSON is broken, and frame schedules that share an
 * automation with other actions.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { findBlock, type AirBlock, type AirCanvas } from '@velto/shared/air/spec';
import * as storage from '@velto/shared/air/storage/index';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
import { sweepSessions } from '../../air/session-sweep.ts';
import { BLOCK_SESSION_PREFIX } from '../../air/block-session.ts';
import { startHandlers } from '../handlers-fixture.ts';

it('answers a change with runs as they are once it is saved, and not as they were before', async () => {
  freshConfigFolder();
  const app = await startHandlers();
  onTestFinished(() => app.close());
  const { manager, workspaceId } = app.engine;
  const { canvases } = manager.air;
  const [workspace] = manager.getWorkspaces();
  const canvas = storage.createCanvas(workspace!.rootPath, '');
  const place = { workspace: workspace!, canvasId: canvas.id };
  const block: AirBlock = { id: 'a', x: 0, y: 0, prompt: 'a', enabled: true, status: 'idle', createdAt: 0 };
  canvases.save(place, { ...canvas, blocks: [block] });
  const tell = canvases.tell.bind(canvases);
  // Only the first telling is replaced. It goes through as usual, and then the block is reported
  // as done before the handler continues, which puts the end of a run exactly between the saving
  // and the answer. An answer kept from before would still say 'idle'.
  vi.spyOn(canvases, 'tell').mockImplementationOnce(async (...change) => {
    await tell(...change);
    canvases.report(place, block, { status: 'done' });
  });
  const answer = await app.call<AirCanvas>('air:changeCanvas', workspaceId, canvas.id, { instructions: 'Be brief' });
  expect(answer.instructions).toBe('Be brief');
  expect(findBlock(answer, 'a')?.status).toBe('done');
});

it('renames a damaged canvas and puts it into the bin without touching its file, and goes on deleting the sessions that nothing names', async () => {
  freshConfigFolder();
  const app = await startHandlers();
  onTestFinished(() => app.close());
  const { manager, workspaceId } = app.engine;
  const call = <T>(channel: string, ...args: unknown[]) => app.call<T>(channel, workspaceId, ...args);
  const [workspace] = manager.getWorkspaces();
  const { id } = await call<AirCanvas>('air:createCanvas', 'Garden');
  // Two hidden sessions get the same name, but only the first is written into the damaged canvas
  // below. The second is the one that the sweep may delete.
  const [named] = await Promise.all(
    [1, 2].map(() => manager.createSession(workspaceId, { name: BLOCK_SESSION_PREFIX, hidden: true })),
  );
  const file = storage.getCanvasPath(workspace!.rootPath, id, 'canvas.json');
  // The text stops in the middle of a block, so it can't be parsed as JSON, yet the id of the
  // session still stands in it. The sweep has to spare that session all the same.
  const damaged = `{ "name": "Garden", "blocks": [{ "id": "a", "sessionId": "${named!.id}" `;
  writeFileSync(file, damaged);

  await sweepSessions(manager, workspace!, Number.MAX_SAFE_INTEGER);
  expect(manager.getSessions(workspaceId).map((session) => session.id)).toEqual([named!.id]);

  // Destroying is refused while the canvas is outside the bin, which is why it is binned once more
  // before the last call.
  await expect(call('air:destroyCanvas', id)).rejects.toThrow('only a binned canvas');
  expect(await call('air:listCanvases')).toMatchObject([{ id, name: 'Garden' }]);
  await call('air:setCanvasBinned', id, true);
  expect([await call('air:listCanvases'), await call('air:listBinnedCanvases')]).toMatchObject([[], [{ id }]]);
  await call('air:renameCanvas', id, 'Beds');
  await call('air:setCanvasBinned', id, false);
  expect([await call('air:listCanvases'), await call('air:listBinnedCanvases')]).toMatchObject([
    [{ name: 'Beds' }],
    [],
  ]);
  // After one renaming and two moves in and out of the bin the file is the same to the letter, so
  // none of these may rewrite a canvas that can't be parsed.
  expect(readFileSync(file, 'utf8')).toBe(damaged);
  await call('air:setCanvasBinned', id, true);
  await call('air:destroyCanvas', id);
  expect([await call('air:listCanvases'), await call('air:listBinnedCanvases')]).toEqual([[], []]);
});

it("changes one frame's schedule, and takes it out and back in, within an automation that does more", async () => {
  freshConfigFolder();
  const app = await startHandlers();
  onTestFinished(() => app.close());
  const call = <T>(channel: string, ...args: unknown[]) => app.call<T>(channel, app.engine.workspaceId, ...args);
  const frame = (group: string) => ({ type: 'air', canvas: 'c', group });
  const prompt = { type: 'prompt', prompt: 'Good morning' };
  const shared = { id: 'one', cron: '0 9 * * *', name: 'Morning' };
  await call('automations:create', 'SchedulerTick', { ...shared, actions: [frame('a'), prompt, frame('b')] });
  const schedules = async () =>
    (await call<{ automations: { SchedulerTick: object[] } }>('automations:get')).automations.SchedulerTick;

  // The answer holds the schedules that the frame had before, without their actions. An empty list
  // takes out this frame's action alone; the prompt and frame 'b' stay.
  expect(await call('air:setFrameSchedules', 'c', 'a', [])).toEqual([shared]);
  expect(await schedules()).toEqual([{ ...shared, actions: [prompt, frame('b')] }]);
  // Handing the earlier answer back undoes the removal within the same automation, though the
  // action comes back at the end and not in its old first place.
  await call('air:setFrameSchedules', 'c', 'a', [shared]);
  expect(await schedules()).toEqual([{ ...shared, actions: [prompt, frame('b'), frame('a')] }]);

  await expect(call('air:setFrameSchedules', 'c', 'a', [{ cron: 'soon' }])).rejects.toThrow('cron');
  // A schedule without an id becomes an automation of its own. As the shared one is no longer on
  // the frame's list, it loses the action of 'a'.
  await call('air:setFrameSchedules', 'c', 'a', [{ cron: '0 8 * * *' }]);
  expect(await schedules()).toMatchObject([
    { ...shared, actions: [prompt, frame('b')] },
    { cron: '0 8 * * *', actions: [frame('a')] },
  ]);
  await call('air:setFrameSchedules', 'c', 'b', [{ cron: '0 7 * * *', name: 'Morning' }]);
  // Once its last frame has left, the automation keeps its id, cron and prompt, but not the name
  // 'Morning', on which toEqual would fail.
  expect((await schedules())[0]).toEqual({ id: 'one', cron: '0 9 * * *', actions: [prompt] });
});
