import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { JsonViewer } from './JsonViewer.tsx';

afterEach(cleanup);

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
