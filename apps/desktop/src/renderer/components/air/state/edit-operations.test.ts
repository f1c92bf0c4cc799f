/*
 * Checks the canvas edits and the two duplicate functions as plain functions from canvas to
 * canvas. A first table holds edits that must be refused and expects no difference from the
 * fixture. A second gives the part of the result that matters after an edit that takes effect.
 * Edits run on a canvas straight from sampleCanvas, so the cases do not depend on each other's
 * order.
 */
import { canvasChanges, type AirCanvas } from '@velto/shared/air/spec';
import { expect, test } from 'vitest';
import { sampleCanvas } from './canvas-fixture.ts';
import { duplicateBlocks, duplicateFrame } from './duplicates.ts';
import * as ops from './edit-operations.ts';

/**
 * Serves as the birth of a block, a chat or a folder, as the case needs; the expected results then
 * look for the id 'new'.
 */
const born = { id: 'new', createdAt: 2 };
const other = { id: 'other', createdAt: 2 };

type Edit = (canvas: AirCanvas) => AirCanvas;

// The ids tell the fixture apart: a feeds b and b feeds c, so c to a would close a loop, and
// 'gone' is on no canvas.
test.each<[string, Edit]>([
  ['a block that feeds itself', (canvas) => ops.connect(canvas, { from: 'a', to: 'a' })],
  ['a loop', (canvas) => ops.connect(canvas, { from: 'c', to: 'a' })],
  ['a connection that is there', (canvas) => ops.connect(canvas, { from: 'b', to: 'c' })],
  ['a chat of no blocks', (canvas) => ops.groupBlocks(canvas, ['gone'], born)],
  ['a message in no chat', (canvas) => ops.appendToGroup(canvas, 'gone', born, { prompt: 'Hi' })],
  ['a copy of no frame', (canvas) => duplicateFrame(canvas, 'gone', 2).canvas],
])('%s changes nothing', (_name, edit) => {
  // The two sides come from separate calls, so the edited canvas is compared with one that the
  // edit was never given.
  expect(canvasChanges(sampleCanvas(), edit(sampleCanvas()))).toEqual({});
});

// Expected objects name only the fields a case is about. An empty object stands for a record that
// must be there but is not looked into.
test.each<[string, Edit, object]>([
  [
    'a purged block takes its connections and its emptied frame along',
    (canvas) => ops.purgeBlock(canvas, 'c'),
    { edges: [{ to: 'b' }], frames: [] },
  ],
  [
    'a new chat is in the order of its connections, and takes its blocks from others',
    (canvas) => ops.groupBlocks(canvas, ['c', 'b'], born),
    { groups: [{ blockIds: ['a'] }, { id: 'new', y: 460, blockIds: ['b', 'c'] }] },
  ],
  [
    'a next message inherits the settings and the frames of the last',
    (canvas) => ops.appendToGroup(ops.addToFrame(canvas, 'frame', ['b']), 'chat', born, { prompt: 'More' }),
    {
      blocks: [{}, {}, {}, { model: 'm', sources: ['mail'] }],
      edges: [{}, {}, { from: 'b', to: 'new' }],
      groups: [{ blockIds: ['a', 'b', 'new'] }],
      frames: [{ blockIds: ['c', 'b', 'new'] }],
    },
  ],
  [
    'an empty list of sources is not inherited over',
    (canvas) => ops.appendToGroup(canvas, 'chat', born, { prompt: 'More', settings: { sources: [] } }),
    { blocks: [{}, {}, {}, { sources: [] }] },
  ],
  [
    'a block is in one folder',
    (canvas) => ops.fileBlocks(ops.fileBlocks(canvas, ['c'], born), ['c'], other),
    { folders: [{ blockIds: [] }, { id: 'other', x: 900, blockIds: ['c'] }] },
  ],
  [
    'a chat is copied as a chat, below itself',
    (canvas) => duplicateBlocks(canvas, ['a', 'b'], 2).canvas,
    { groups: [{}, { y: 548, height: 500 }], blocks: [{}, {}, {}, { status: 'done', ranAt: 5 }, { status: 'idle' }] },
  ],
  [
    'copies at a point have their corner on it',
    (canvas) => duplicateBlocks(canvas, ['a', 'b', 'c'], 2, { x: 50, y: 2000 }).canvas,
    { groups: [{}, { x: 50, y: 2000 }], blocks: [{}, {}, {}, {}, {}, { x: 950, y: 2100 }] },
  ],
  [
    "a block's copy is fed as it is",
    (canvas) => duplicateBlocks(canvas, ['c'], 2).canvas,
    { edges: [{}, {}, { from: 'b' }] },
  ],
  [
    "a frame's copy is not",
    (canvas) => duplicateFrame(canvas, 'frame', 2).canvas,
    { edges: [{}, {}], frames: [{}, {}] },
  ],
])('%s', (_name, edit, expected) => {
  // toMatchObject ignores extra fields but compares the length of arrays, so `edges: [{}, {}]`
  // also proves that no third edge was added.
  expect(edit(sampleCanvas())).toMatchObject(expected);
});

test('a copied chat does not continue the session of its original', () => {
  // Copies are appended: after the three blocks of the fixture the first copy is at index 3, and
  // the copied chat is at index 1 behind its original.
  const { groups, blocks } = duplicateBlocks(sampleCanvas(), ['a', 'b'], 2).canvas;
  expect([groups?.[1]?.sessionId, blocks[3]?.sessionId]).toEqual([undefined, undefined]);
});
