/*
 * Checks that two Escape presses stop the agent once from the chat zone and not at all from a
 * search field in the navigator zone. The hook runs in a small component inside the real action
 * registry.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ActionRegistryProvider } from '../../actions/registry.tsx';
import { useEscapeInterrupt } from './use-escape-interrupt.ts';

afterEach(cleanup);

it.each([
  ['the chat stops its agent', '[data-focus-zone=chat] input', 1],
  ['the search beside it does not', '[type=search]', 0],
])('Escape, pressed twice in %s', (_, place, times) => {
  const stop = vi.fn();
  function Chat() {
    useEscapeInterrupt(true, stop);
    return (
      <>
        <div data-focus-zone="navigator">
          <input type="search" />
        </div>
        <div data-focus-zone="chat">
          <input />
        </div>
      </>
    );
  }
  const { container } = render(<Chat />, { wrapper: ActionRegistryProvider });
  const field = container.querySelector<HTMLElement>(place)!;
  field.focus();
  // The first press arms and the second stops, hence one call for two presses.
  for (const _press of [1, 2]) fireEvent.keyDown(field, { key: 'Escape', code: 'Escape' });
  expect(stop).toHaveBeenCalledTimes(times);
});
