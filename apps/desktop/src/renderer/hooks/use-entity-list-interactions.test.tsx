/*
 * Drives the list hook through a small rendered list of fruit, with mouse and keyboard events as a
 * user would cause them. The tests read the outcome from the words "open" and "marked" in the
 * rows.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useEntityListInteractions } from './use-entity-list-interactions.ts';

const ITEMS = ['apple', 'pear', 'plum', 'peach'];
const getId = (item: string) => item;
const fn = (item: string, query: string) => item.includes(query);

interface FruitProps {
  query?: string;
  onActivate?: (item: string) => void;
}

/** Peach is open. */
function Fruit({ query = '', onActivate }: FruitProps) {
  const { items, getRowProps, searchInputProps, selection } = useEntityListInteractions({
    items: ITEMS,
    getId,
    multiSelect: true,
    selectedIdOverride: 'peach',
    search: { query, fn },
    keyboard: { onActivate },
  });
  return (
    <>
      <input {...searchInputProps} />
      <button type="button" onClick={selection.clear}>
        Clear
      </button>
      {items.map((item) => {
        const { buttonProps, onMouseDown, isSelected, isInMultiSelect } = getRowProps(item);
        return (
          <div key={item} {...buttonProps} onMouseDown={onMouseDown}>
            {item} {isSelected && 'open'} {isInMultiSelect && 'marked'}
          </div>
        );
      })}
    </>
  );
}

/**
 * Rows react to the press itself, not to a click, and Ctrl turns it into a toggle.
 */
const toggle = (name: RegExp) => fireEvent.mouseDown(screen.getByRole('option', { name }), { ctrlKey: true });
/**
 * The row's text starts with the fruit, so "pear marked" gives "pear"; the result is in drawing
 * order.
 */
const marked = () => screen.queryAllByText(/marked/).map(({ textContent }) => textContent.split(' ')[0]);

// Queries on the screen search the whole document, where a list left by the previous test would
// match twice.
afterEach(cleanup);

test('after clearing, the next selection starts from what is open', () => {
  render(<Fruit />);
  toggle(/apple/);
  toggle(/pear/);
  fireEvent.click(screen.getByText('Clear'));
  expect(marked()).toEqual([]);
  toggle(/plum/);
  // Clearing left peach as the single selection, so toggling plum makes two. Plum comes first
  // because it is drawn first.
  expect(marked()).toEqual(['plum', 'peach']);
});

test('a search marks its first match, which Enter opens and the arrows start from', () => {
  const onActivate = vi.fn();
  const { rerender } = render(<Fruit onActivate={onActivate} />);
  rerender(<Fruit onActivate={onActivate} query="pe" />);
  // The query leaves pear and peach. Peach is open, yet the mark goes to pear, the first match.
  expect(marked()).toEqual(['pear']);
  const field = screen.getByRole('textbox');
  fireEvent.keyDown(field, { key: 'Enter' });
  fireEvent.keyDown(field, { key: 'ArrowDown' });
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(onActivate.mock.calls.map(([item]) => item)).toEqual(['pear', 'peach']);
});
