/*
 * Checks where a new window begins, from the query of its address: on the canvas or at a chat, and
 * with which node held for focus.
 */
import { beforeEach, expect, it } from 'vitest';
import { airFocusRoute, heldAirFocus } from '../lib/air/air-focus.ts';
import { beginWhereWanted, openAirAtStart } from './air.ts';

const node = { workspaceId: 'w', canvasId: 'c', blockId: 'b' };
const chat = 'allSessions/session/s';

// A stored answer from the previous case would pass for a reload, and `openAirAtStart` would keep
// it instead of choosing the canvas.
beforeEach(() => sessionStorage.clear());

it.each([
  ['on the canvas', '', true, undefined],
  ['on the canvas, whatever an earlier run showed below it', `&ws=shop&route=${chat}`, true, undefined],
  ['at the chat of a clicked notification', `&route=${chat}`, false, undefined],
  ['at the block of a clicked notification', `&route=${encodeURIComponent(airFocusRoute(node))}`, true, node],
])('a new window begins %s', (_name, query, isOnCanvas, held) => {
  beginWhereWanted(`?workspaceId=w${query}`);
  expect(openAirAtStart()).toBe(isOnCanvas);
  expect(heldAirFocus('w')).toEqual(held);
});
