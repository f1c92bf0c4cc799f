import { findBlock, type AirBlock, type AirCanvas } from '@velto/shared/air/spec';
import * as storage from '@velto/shared/air/storage/index';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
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
  vi.spyOn(canvases, 'tell').mockImplementationOnce(async (...change) => {
    await tell(...change);
    canvases.report(place, block, { status: 'done' });
  });
  const answer = await app.call<AirCanvas>('air:changeCanvas', workspaceId, canvas.id, { instructions: 'Be brief' });
  expect(answer.instructions).toBe('Be brief');
  expect(findBlock(answer, 'a')?.status).toBe('done');
});
