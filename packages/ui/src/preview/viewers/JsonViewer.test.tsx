/*
 * Checks how JSON is folded: large lists and records come as ranges with few elements, small data
 * starts open, long slow text is cut without loss, and a fold made by hand survives a rerender.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { JsonViewer } from './JsonViewer.tsx';

afterEach(cleanup);

/**
 * At 500 members a range this makes 40 of them, the last being 19500 to 19999.
 */
const many = Array.from({ length: 20_000 }, (_, index) => index);

it.each([
  ['a long list of short numbers', many],
  ['a record of many fields', Object.fromEntries(many.map((index) => [`f${index}`, 1]))],
])('folds %s', (_, data) => {
  const { container } = render(<JsonViewer data={data} />);
  expect(container.textContent).toContain('[19500 … 19999]');
  expect(container.querySelectorAll('*').length).toBeLessThan(1000);
});

it('opens the small parts of a small answer', () => {
  const { container } = render(<JsonViewer data={{ list: [{ name: 'first' }] }} />);
  expect(container.textContent).toContain('first');
});

it('cuts a text that would stall a browser as one paragraph', () => {
  const { container } = render(<JsonViewer data={{ talk: 'שלום עולם 1, '.repeat(2000) }} />);
  // The text has 26,000 characters, too many to start open, so its part is opened by hand first.
  fireEvent.click(container.querySelectorAll('[role=button]')[1]!);
  const lengths = [...container.querySelectorAll('span')].map(({ textContent }) => textContent.length);
  expect(container.textContent.match(/שלום/g)).toHaveLength(2000);
  expect(Math.max(...lengths)).toBeLessThan(5100);
});

it('leaves a part folded when what is around it is drawn anew', () => {
  const data = { list: [{ name: 'first' }] };
  const { container, rerender } = render(<JsonViewer data={data} />);
  fireEvent.click(container.querySelectorAll('[role=button]')[1]!);
  // The same data object must be passed again, as the tree is kept for as long as that stays
  // identical.
  rerender(<JsonViewer data={data} />);
  expect(container.textContent).not.toContain('first');
});
