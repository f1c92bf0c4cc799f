/*
 * Checks that a row of 9000 items starts with fewer than 200 buttons, and that a click reports the
 * position in the whole list.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ItemSwitch } from './ItemSwitch.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('draws the first of thousands, and the others once they come near', () => {
  const observers: ((entries: object[]) => void)[] = [];
  // Stands in for the browser's observer and keeps each callback, so that the test decides when a
  // part comes near.
  vi.stubGlobal('IntersectionObserver', function observer(tell: (entries: object[]) => void) {
    observers.push(tell);
    return { observe: () => undefined, disconnect: () => undefined };
  });
  const items = Array.from({ length: 9000 }, (_, index) => ({ label: `Sheet ${index}` }));
  const onChange = vi.fn<(index: number) => void>();
  const { getAllByRole, getByText } = render(<ItemSwitch items={items} index={0} onChange={onChange} />);
  expect(getAllByRole('button').length).toBeLessThan(200);
  // What is drawn follows from state, so act lets the new buttons appear before one is looked up.
  act(() => observers.slice(0, 3).forEach((tell) => tell([{ isIntersecting: true }])));
  fireEvent.click(getByText('Sheet 120'));
  expect(onChange).toHaveBeenCalledWith(120);
});
