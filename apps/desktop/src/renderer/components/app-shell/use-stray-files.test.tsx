/*
 * Checks what becomes of a dragged link over plain text and over a field.
 */
import { cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { useStrayFiles } from './use-stray-files.ts';

afterEach(cleanup);

test('a link that is dropped beside all fields is not left to the browser, which would open it', () => {
  renderHook(useStrayFiles);
  render(
    <p>
      Words <input />
    </p>,
  );
  // fireEvent answers false once a listener has called preventDefault, so true means that the
  // browser may handle the drag itself.
  const isLeftToBrowser = (element: Element) =>
    fireEvent.dragOver(element, { dataTransfer: { types: ['text/uri-list', 'text/plain'] } });
  expect(isLeftToBrowser(screen.getByText('Words'))).toBe(false);
  expect(isLeftToBrowser(screen.getByRole('textbox'))).toBe(true);
});
