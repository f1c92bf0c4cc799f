/*
 * Tests a three-way merge of JSON values with tables of cases. A row gives the common base, our
 * version, their version and the expected result, and the refused cases expect a `MergeConflict`
 * instead. Records are recognised by their `id`, even when they have moved into the `children` of
 * another.
 */
import { expect, it } from 'vitest';
import { MergeConflict, mergeJson } from './merge-json.ts';

/**
 * The name defaults to the id, so another name under the same id makes a renamed record.
 */
const label = (id: string, children?: object[], name = id) => ({ id, name, ...(children && { children }) });
const [a, b, c] = [label('a'), label('b'), label('c')];
const renamed = label('a', undefined, 'New');

// Where both sides change one value, ours wins: `x` goes from 1 to our 2, not their 3. Additions
// of both are kept, theirs first.
it.each([
  ['both add', [a], [a, b], [a, c], [a, c, b]],
  ['both add to what was missing', undefined, [b], [c], [c, b]],
  ['one adds in front, the other removes', [a, b], [c, a, b], [b], [c, b]],
  ['one changes, the other adds', [a], [renamed], [a, b], [renamed, b]],
  ['one removes what the other changes', [a, b], [b], [renamed, b], [b]],
  ['one changes what the other removes', [a, b], [renamed, b], [b], [b]],
  ['one sorts, the other adds', [a, b], [b, a], [a, c, b], [b, c, a]],
  ['both have added the same', [a], [a, b], [a, b, c], [a, b, c]],
  [
    'both change one record',
    [{ id: 'a', x: 1, y: 1, z: 1 }],
    [{ id: 'a', x: 2, y: 1 }],
    [{ id: 'a', x: 3, y: 2, z: 1 }],
    [{ id: 'a', x: 2, y: 2 }],
  ],
  [
    'lists without ids',
    { n: ['x'], m: ['x'] },
    { n: ['x', 'y'] },
    { n: ['z'], m: ['x', 'w'] },
    { n: ['z', 'y'], m: ['w'] },
  ],
  ['a moved one was renamed', [a, b], [label('b', [a])], [renamed, b], [label('b', [renamed])]],
  ['a renamed one was moved', [a, b], [renamed, b], [label('b', [a])], [label('b', [renamed])]],
  ['a moved one was removed', [a, b], [label('b', [a])], [b], [b]],
  ['both move one', [a, b, c], [label('b', [a]), c], [b, label('c', [a])], [label('b', [a]), c]],
])('%s', (_what, base, ours, theirs, merged) => {
  expect(mergeJson(base, ours, theirs)).toEqual(merged);
});

// The first pair has no base that could tell which name is newer; the second would make a circle.
it.each([
  ['two things under one name', [], [a], [renamed]],
  ['each put into the other', [a, b], [label('b', [a])], [label('a', [b])]],
])('refuses %s', (_what, base, ours, theirs) => {
  expect(() => mergeJson(base, ours, theirs)).toThrow(MergeConflict);
});
