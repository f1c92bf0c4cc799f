/*
 * Checks which entries the keyboard can reach and where each key leads from there.
 */
import { expect, it } from 'vitest';
import { getWalkOrder, stepThrough, type LinkItem } from './sidebar-items.ts';

const link = (id: string, ...items: LinkItem[]): LinkItem => ({
  type: 'link',
  id,
  title: id,
  icon: null,
  isActive: false,
  onClick: () => undefined,
  items,
});

it('walks neither headings nor what lies below a closed entry', () => {
  const items = [
    { type: 'section', id: 'heading', title: '' } as const,
    link('chats', link('labels', link('bug', link('crash'))), link('flagged')),
  ];
  // A closed entry is itself walked. `bug` counts as expanded here, yet stays out because `labels`
  // above it is closed.
  expect(getWalkOrder(items, (id) => id !== 'labels')).toEqual(['chats', 'labels', 'flagged']);
});

// Without a current entry, down leads to index 0 and up to index -1, which is the last.
it.each([
  [undefined, 'ArrowDown', 'a'],
  [undefined, 'ArrowUp', 'c'],
  ['c', 'ArrowDown', 'a'],
  ['a', 'ArrowUp', 'c'],
  ['b', 'ArrowUp', 'a'],
  ['b', 'End', 'c'],
  ['b', 'x', undefined],
])('from %s, %s leads to %s', (from, key, to) => expect(stepThrough(['a', 'b', 'c'], from, key)).toBe(to));
