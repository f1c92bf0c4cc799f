/*
 * Checks which clicks reach a button's own handler when `takeFirstClick` sits in the capture phase
 * before it.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { takeFirstClick } from './take-first-click.ts';

afterEach(cleanup);

it('takes a double click and a key that is pressed twice for one press, but not two presses', () => {
  const start = vi.fn();
  const { getAllByRole } = render(
    [0, 1].map((key) => <button key={key} type="button" onClickCapture={takeFirstClick} onClick={start} />),
  );
  const [first, second] = getAllByRole('button') as [HTMLElement, HTMLElement];
  const press = (button: HTMLElement, detail: number, at: number) => {
    const click = new MouseEvent('click', { bubbles: true, detail });
    // An event's time can't be passed to its constructor, and setting it here spares the test real
    // waiting.
    Object.defineProperty(click, 'timeStamp', { value: at });
    start.mockClear();
    fireEvent(button, click);
    return start.mock.calls.length;
  };
  expect([press(first, 1, 0), press(first, 2, 100)]).toEqual([1, 0]);
  // A swallowed press counts as the latest, too: 1600 is 600 ms after the first, but only 300
  // after the second.
  expect([press(first, 0, 1000), press(first, 0, 1300), press(first, 0, 1600)]).toEqual([1, 0, 0]);
  expect([press(second, 0, 1700), press(first, 0, 3000), press(first, 0, 4000)]).toEqual([1, 1, 1]);
});
