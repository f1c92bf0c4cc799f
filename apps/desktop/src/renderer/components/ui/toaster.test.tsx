/*
 * Draws the real `Toaster` and raises toasts through the module-wide `toast`, to check that a huge
 * description is cut before it is drawn and that pressing a toast's buttons leaves the focus
 * alone. The toasts live outside the rendered tree, so each test dismisses its own at the end.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { toast, Toaster } from './toaster.tsx';

afterEach(cleanup);

it('draws the beginning of what a server answered at endless length', async () => {
  const { findByText } = render(<Toaster />);
  // 9 characters and 100,000 times 4 make 400,009, of which the toaster takes the first 1000.
  act(() => void toast.error('Not signed in', { description: `Refused: ${'<td>'.repeat(100_000)}` }));
  await findByText('Not signed in');
  expect((await findByText(/^Refused: <td>/)).textContent.length).toBeLessThan(5000);
  act(() => toast.dismiss());
});

it('leaves the focus to the field in which somebody writes when its buttons are pressed', async () => {
  const { findByText, container } = render(<Toaster />);
  act(() => void toast('Archived', { action: { label: 'Undo', onClick: () => {} } }));
  const undo = await findByText('Undo');
  const close = container.ownerDocument.querySelector('[data-slot=toast] > button')!;
  // False where the browser is kept from moving the focus.
  expect([undo, close, await findByText('Archived')].map((part) => fireEvent.mouseDown(part))).toEqual([
    false,
    false,
    true,
  ]);
  act(() => toast.dismiss());
});
