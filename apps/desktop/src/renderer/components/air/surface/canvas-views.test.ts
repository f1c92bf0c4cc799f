/*
 * Checks the pure functions behind the views of a canvas: cards and lines, frame bounds, previews,
 * search hits, chat rows and the age of binned items. The tests share one sample canvas, in which
 * a and b form a chat and c is a loose card that the chat links to. Variants are built with the
 * edit operations, whose results are passed on while the sample itself is reused.
 */
import { searchCanvas } from '@velto/shared/air/spec';
import { expect, test } from 'vitest';
import { frameMembers, placeFrames } from '../frames/frame-bounds.ts';
import { cardsOf, linksOf, storedBox, withBinned } from '../plane/cards.ts';
import { glyphPreview } from '../plane/node-lod.ts';
import { block, sampleCanvas } from '../state/canvas-fixture.ts';
import { frameBlocks, groupBlocks, updateBlocks } from '../state/edit-operations.ts';
import { chatRows } from './chat-rows.ts';
import { nodeHits } from './search-entries.ts';
import { whenBinned } from './when-binned.ts';

const canvas = sampleCanvas();
/**
 * The id and time for whatever frame or group a test creates.
 */
const born = { id: 'new', createdAt: 2 };

test("one card's answer leaves the others as they are, and a chat's own thread is no line", () => {
  const before = cardsOf(canvas, {});
  const [chat, loose] = cardsOf(canvas, { c: 'Done' }, before);
  expect(chat).toBe(before[0]);
  expect(loose?.outputs).toEqual({ c: 'Done' });
  expect(linksOf(canvas.edges, before)).toMatchObject([{ source: 'chat', target: 'c' }]);
});

test('a frame stands around its live cards, further off for each frame inside it', () => {
  // Runs the whole path from cards through stored boxes and frame members to the placed bounds.
  const boundsIn = (shown: typeof canvas) => {
    const cards = cardsOf(shown, {});
    const boxes = new Map(cards.map((card) => [card.id, storedBox(card)]));
    return placeFrames(frameMembers(shown, cards), boxes).map(({ bounds }) => bounds);
  };
  // The inner frame comes first. Its right edge is at 872 + 476 = 1348 and the outer one's at -124
  // + 1516 = 1392, so the outer frame stands 44 further off there.
  expect(boundsIn(frameBlocks(canvas, ['a', 'b', 'c'], born))).toEqual([
    { x: 872, y: 38, width: 476, height: 350 },
    { x: -124, y: -106, width: 1516, height: 678 },
  ]);
  // With c in the bin, the sample's own frame has no live card left and gets no bounds.
  expect(boundsIn(updateBlocks(canvas, ['c'], { deletedAt: 3 }))).toEqual([]);
});

// With b in the bin, moving a leaves nothing else in the chat, so b goes along. Moving c leaves a
// in place, so b stays.
test.each([
  [['a'], ['a', 'b']],
  [['c'], ['c']],
])('%j moves with what is in the bin of a chat or frame that nothing else is left of', (ids, moving) => {
  const framed = frameBlocks(canvas, ['a', 'b', 'c'], born);
  expect(withBinned(updateBlocks(framed, ['b'], { deletedAt: 3 }), ids)).toEqual(moving);
});

// The latest answer with something to show wins. An answer that is only a code block is passed
// over for the one before it, and empty answers give no preview.
test.each([
  [{ a: 'First' }, 'b'],
  [{ a: 'First', b: '```\ncode\n```' }, 'First'],
  [{ a: '', b: '' }, undefined],
])('from afar, with the answers %j, a chat shows %j', (outputs, preview) => {
  expect(glyphPreview([block('a'), block('b')], outputs)).toBe(preview);
});

// Both a and b match, yet the chat gives one hit, titled by its first block and leading to its
// last.
test('a search lists a chat once, and leads to its end', () => {
  const hits = searchCanvas(canvas, { a: 'Tram', b: 'Tram', c: 'Tram' }, 'tram');
  expect(nodeHits(canvas, hits)).toMatchObject([{ title: 'a', goTo: 'b', where: 'answer' }, { goTo: 'c' }]);
});

test('a search titles a node with the words of its prompt as they are, but without the tokens of its mentions', () => {
  // 17 characters repeated 9 times make 153, well over the 80 that a title keeps. The angle
  // brackets show that the words are not treated as markup.
  const words = '<b> in the plan: '.repeat(9);
  const mentioning = updateBlocks(canvas, ['c'], { prompt: `[skill:5f0c-11:review] ${words}` });
  expect(nodeHits(mentioning, searchCanvas(mentioning, {}, 'plan'))).toMatchObject([{ title: words.slice(0, 80) }]);
});

test('chats are listed by their star, then by their last run, and found by their last answer', () => {
  // Grouping c makes it a chat of its own; as a loose card it would not be listed.
  const two = groupBlocks(canvas, ['c'], born);
  const titles = (shown: typeof canvas, query = '') =>
    chatRows(shown, { c: 'Tram' }, query, '').map(({ title }) => title);
  expect(titles(two)).toEqual(['a', 'c']);
  expect(titles(updateBlocks(two, ['c'], { starred: true }))).toEqual(['c', 'a']);
  // The query is trimmed and matched without regard to case, here against the last answer and not
  // the title.
  expect(titles(two, ' TRAM')).toEqual(['c']);
});

// Units are rounded before they are chosen: 59 minutes 40 seconds rounds to 60 minutes and so
// reads as 1 hour, and 36 hours are 1.5 days, which become 2.
test.each([
  [30, 'justNow', 0],
  [59 * 60 + 40, 'hoursAgo', 1],
  [36 * 3600, 'daysAgo', 2],
])('binned %i seconds ago is %s', (seconds, key, count) => {
  expect(whenBinned(0, seconds * 1000)).toEqual({ key: `air.trash.${key}`, count });
});
