/*
 * Gives rows extreme texts and measures what reaches the DOM.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { EntityRow } from './entity-row.tsx';

afterEach(cleanup);

// Title and subtitle adjoin in `textContent`, so the last piece of one and the first of the other
// count as one word.
it('draws no word that would stall the browser', () => {
  const { container } = render(<EntityRow title={`a${'\u0301'.repeat(100_000)}`} subtitle={'م'.repeat(100_000)} />);
  for (const word of container.textContent!.split(' ')) expect(word.length).toBeLessThan(3000);
});

it('draws of an endless name what a row can show', () => {
  const { container } = render(<EntityRow title={'long name '.repeat(50_000)} />);
  expect(container.textContent!.length).toBeLessThan(2000);
});
