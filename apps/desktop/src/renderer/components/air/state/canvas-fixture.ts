import { emptyCanvas, type AirBlock, type AirCanvas } from '@velto/shared/air/spec';
import { newBlock } from './edit-operations.ts';

export const block = (id: string, more: Partial<AirBlock> = {}): AirBlock => ({
  ...newBlock({ id, createdAt: 1 }, { x: 0, y: 0 }),
  prompt: id,
  ...more,
});

/** For tests: a chat of "a" and "b" that feeds the loose block "c", which stands in a frame. */
export const sampleCanvas = (): AirCanvas => ({
  ...emptyCanvas(1),
  id: 'canvas',
  blocks: [
    block('a', { status: 'done', ranAt: 5, sessionId: 's' }),
    block('b', { y: 460, model: 'm', sources: ['mail'] }),
    block('c', { x: 900, y: 100 }),
  ],
  edges: [
    { from: 'a', to: 'b' },
    { from: 'b', to: 'c' },
  ],
  groups: [{ id: 'chat', x: 0, y: 0, width: 600, height: 500, blockIds: ['a', 'b'], sessionId: 's', createdAt: 1 }],
  frames: [{ id: 'frame', blockIds: ['c'], createdAt: 1 }],
});
