/*
 * Plays short scripts of gestures through the selection functions, each starting from the state
 * that the last one returned, and compares the end state.
 */
import { expect, test } from 'vitest';
import * as select from './multi-select.ts';

const ROWS = [...'abcde'];

/** "b" clicks, "+b" toggles, ">b" selects a range, "-b" removes, "*" selects all and "." clears. */
function play(state: select.MultiSelectState, gesture: string): select.MultiSelectState {
  const id = gesture.at(-1)!;
  // "z" stands for a row far past the end. An unlisted "x" gets -1, so its click leaves an anchor
  // that no range can find.
  const index = id === 'z' ? 99 : ROWS.indexOf(id);
  if (gesture === '*') return select.selectAll(ROWS);
  if (gesture === '.') return select.clearMultiSelect(state);
  if (gesture[0] === '+') return select.toggleSelect(state, id, index);
  if (gesture[0] === '>') return select.rangeSelect(state, index, ROWS);
  if (gesture[0] === '-') return select.removeFromSelection(state, [id]);
  return select.singleSelect(id, index);
}

// Columns: gestures, selected ids in the order they were added, active item, anchor. In "a +b +c
// +c" the second "+c" drops the active c, so a becomes active, but c stays the anchor.
test.each([
  ['b >e', 'bcde', 'e', 'b'],
  ['d >b', 'bcd', 'b', 'd'],
  ['a >z', 'abcde', 'e', 'a'],
  ['c >e >d', 'cd', 'd', 'c'],
  ['>c', 'c', 'c', 'c'],
  ['x >c', 'c', 'c', 'x'],
  ['a +a', 'a', 'a', 'a'],
  ['a +b +c +c', 'ab', 'a', 'c'],
  ['b +d >a', 'abcd', 'a', 'd'],
  ['* .', 'a', 'a', 'a'],
  ['a +c +b -b', 'ac', 'a', 'a'],
  ['a -a', '', null, null],
])('%s selects "%s"', (gestures, ids, selected, anchorId) => {
  const state = gestures.split(' ').reduce(play, select.createInitialState());
  expect([...state.selectedIds].join('')).toBe(ids);
  expect(state).toMatchObject({ selected, anchorId });
});

test('a range finds its anchor after the list was reordered', () => {
  // The anchor a was at 0, where e is now; it is found again at 4, so the range is rows 3 to 4.
  const { selectedIds } = select.rangeSelect(select.singleSelect('a', 0), 3, ROWS.toReversed());
  expect([...selectedIds]).toEqual(['b', 'a']);
});
