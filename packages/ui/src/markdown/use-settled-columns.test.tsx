/*
 * Rerenders the hook with a growing number of rows and checks when it fixes the column widths.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { useSettledColumns } from './use-settled-columns.ts';

afterEach(cleanup);

it.each([
  ['keeps the columns of a table that has grown long', 20, 100, ['25%', '75%']],
  ['leaves a short table free', 20, 30, undefined],
  ['leaves a table free that came whole', 100, 100, undefined],
])('%s', async (_name, first, later, expected) => {
  const table = { current: document.createElement('table') };
  table.current.innerHTML = '<thead><tr><th></th><th></th></tr></thead>';
  // Without a real layout the widths would add up to 0 and give `undefined`. Here 100 and 300 of
  // 400 make 25% and 75%.
  for (const [index, cell] of table.current.querySelectorAll('th').entries())
    cell.getBoundingClientRect = () => new DOMRect(0, 0, index === 0 ? 100 : 300, 20);
  const { result, rerender } = renderHook((rows) => useSettledColumns(table, rows), { initialProps: first });
  rerender(later);
  // The hook measures in an animation frame requested earlier, so it has run by then.
  await act(() => new Promise(requestAnimationFrame));
  expect(result.current).toEqual(expected);
});
