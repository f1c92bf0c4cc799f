/*
 * Checks both ways of showing Markdown: 9 characters are formatted with a heading, while 3,600,000
 * exceed the limit and come as one plain listing.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { MarkdownDocument } from './MarkdownDocument.tsx';

afterEach(cleanup);

it.each([
  ['is formatted', 1, 1, 0],
  ['of many megabytes shows its lines', 400_000, 0, 1],
])('a file %s', (_, count, headings, listings) => {
  const { container } = render(<MarkdownDocument content={'# Title\n\n'.repeat(count)} />);
  const found = ['h1', 'pre'].map((name) => container.querySelectorAll(name).length);
  expect(found).toEqual([headings, listings]);
});
