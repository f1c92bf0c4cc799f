/*
 * Draws the table into a DOM and checks what a user would see: the order after sorting, a width
 * after a key press, the rows of a tree under filters, and the page after a new search. Buttons
 * and the empty text are found by their English wording, so the translations are set up before the
 * tests.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { DataTable, SortableHeader, type ColumnDef, type DataTableProps } from './data-table.tsx';

type Item = { name: string; note?: string; children?: Item[] };

const columns: ColumnDef<Item>[] = [
  { accessorKey: 'name', header: ({ column }) => <SortableHeader column={column} title="Name" /> },
  { accessorKey: 'note' },
];
/**
 * Unsorted, and only the nested row has a note: a search for it must look into a column that is
 * empty in the first row, and keep the parent of a match.
 */
const data: Item[] = [{ name: 'b' }, { name: 'c' }, { name: 'a', children: [{ name: 'child', note: 'Found' }] }];
const table = (props: Partial<DataTableProps<Item>> = {}) => <DataTable columns={columns} data={data} {...props} />;
/**
 * The cell of an empty table counts too, which is how `No results.` can be compared.
 */
const names = () => [...document.querySelectorAll('td:first-child')].map((cell) => cell.textContent).join(' ');

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('sorts up, down and up again', () => {
  render(table());
  for (const order of ['a b c', 'c b a', 'a b c']) {
    fireEvent.click(screen.getByText('Name'));
    expect(names()).toBe(order);
  }
});

it('a column is widened by keyboard', () => {
  render(table());
  // Nothing is laid out here, so the header measures 0 and one step of 16 gives 16px.
  fireEvent.keyDown(screen.getByText('Name'), { key: 'ArrowRight', shiftKey: true });
  expect(screen.getByText('Name').closest('th')?.style.width).toBe('16px');
});

it.each<[Partial<DataTableProps<Item>>, string]>([
  [{}, 'b c a child'],
  [{ defaultExpanded: false }, 'b c a'],
  [{ globalFilter: 'found' }, 'a child'],
  [{ filterColumn: 'name', filterValue: 'B' }, 'b'],
  [{ globalFilter: 'nothing' }, 'No results.'],
])('shows a tree with %j', (props, shown) => {
  render(table({ getSubRows: ({ children }) => children, ...props }));
  expect(names()).toBe(shown);
});

it('goes back to the first page for another search', () => {
  // Two rows a page leave `a` alone on the second; the search for `b` has a single page, which an
  // unchanged page index would miss.
  const { rerender } = render(table({ pagination: true, pageSize: 2, globalFilter: '' }));
  fireEvent.click(screen.getByText('Next'));
  expect(names()).toBe('a');
  rerender(table({ pagination: true, pageSize: 2, globalFilter: 'b' }));
  expect(names()).toBe('b');
});
