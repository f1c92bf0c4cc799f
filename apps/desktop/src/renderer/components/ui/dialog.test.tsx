/*
 * Checks how the dialog treats the focus and typed input when it closes. The first test opens and
 * closes a real page, to see where the focus lands. The others keep `open` fixed and pass a mock
 * as `onOpenChange`, so the dialog stays up after each attempt to close it and the calls can be
 * counted. Where a question is asked first, the test answers it through `confirmSlot`, in place of
 * a user.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { useState } from 'react';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { confirmSlot } from './confirm.ts';
import { Dialog, DialogContent } from './dialog.tsx';
import { mayLeaveScreen } from './leave-page.ts';

beforeAll(() => void setupI18n([initReactI18next]));
// Takes down dialogs that a test left open; the next test would otherwise find them in its
// queries.
afterEach(cleanup);

function Page() {
  const [isOpen, setOpen] = useState(false);
  // The focus moves before the dialog closes, so the closing must not pull it back to the opener.
  const leadOn = () => {
    screen.getByLabelText('Elsewhere').focus();
    setOpen(false);
  };
  return (
    <>
      <button onClick={() => setOpen(true)}>Open</button>
      <input aria-label="Elsewhere" />
      {isOpen && (
        <Dialog open onOpenChange={() => setOpen(false)}>
          <DialogContent aria-label="Asks">
            <input autoFocus aria-label="Inside" />
            <button onClick={leadOn}>Lead on</button>
          </DialogContent>
        </Dialog>
      )}
    </>
  );
}

it.each([
  ['Close', 'Open'],
  ['Lead on', 'Elsewhere'],
])('after "%s" the focus is on "%s"', async (pressed, focused) => {
  render(<Page />);
  const opener = screen.getByRole('button', { name: 'Open' });
  // `fireEvent.click` moves no focus, so without this line the dialog would have no opener to
  // return to.
  opener.focus();
  fireEvent.click(opener);
  await waitFor(() => expect(document.activeElement).toBe(screen.getByLabelText('Inside')));
  fireEvent.click(screen.getByRole('button', { name: pressed }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  // Lets one more timer round pass, so that a late move of the focus is seen as well.
  await new Promise((resolve) => setTimeout(resolve));
  const now = document.activeElement;
  // The input is known by its label, the button by its text.
  expect(now?.getAttribute('aria-label') ?? now?.textContent).toBe(focused);
});

it('closes at a click beside it until something is typed in its form', () => {
  const onOpenChange = vi.fn();
  render(
    <Dialog open onOpenChange={onOpenChange}>
      <DialogContent aria-label="Asks">
        <input aria-label="Search" />
        <form>
          <input type="radio" aria-label="Kind" />
          <input aria-label="Name" />
        </form>
      </DialogContent>
    </Dialog>,
  );
  const type = (field: string) => fireEvent.input(screen.getByLabelText(field), { target: { value: 'Ada' } });
  // `fireEvent` sends single events, so the whole sequence of a press is spelled out.
  const pressBeside = () => {
    const backdrop = document.querySelector('[data-slot=dialog-overlay]')!;
    fireEvent.pointerDown(backdrop, { pointerType: 'mouse' });
    fireEvent.mouseDown(backdrop);
    fireEvent.click(backdrop);
  };
  // Neither a field outside a form nor a radio button counts as typed input, so the press beside
  // still closes.
  type('Search');
  fireEvent.click(screen.getByLabelText('Kind'));
  pressBeside();
  expect(onOpenChange).toHaveBeenCalledTimes(1);
  type('Name');
  pressBeside();
  expect(onOpenChange).toHaveBeenCalledTimes(1);
  // One text field is too short to ask about: Escape closes at once, although the press beside was
  // ignored.
  fireEvent.keyDown(document.activeElement!, { key: 'Escape' });
  expect(onOpenChange).toHaveBeenCalledTimes(2);
});

it('asks before Escape takes several fields with it, and holds up the end of the page', async () => {
  const onOpenChange = vi.fn();
  render(
    <Dialog open onOpenChange={onOpenChange}>
      <DialogContent aria-label="Asks">
        <form>
          <input aria-label="Name" />
          <textarea aria-label="Notes" />
        </form>
      </DialogContent>
    </Dialog>,
  );
  const type = (field: string, value: string) => fireEvent.input(screen.getByLabelText(field), { target: { value } });
  expect(await saveBeforeClose()).toBe(true);
  type('Notes', 'Water the roses');
  expect(await saveBeforeClose()).toBe(false);
  // With one field filled and the other emptied again, the form still counts as typed in. It is
  // free once both are empty.
  type('Name', 'Ada');
  type('Notes', '');
  expect(await saveBeforeClose()).toBe(false);
  type('Name', '');
  expect(await saveBeforeClose()).toBe(true);
  type('Notes', 'Water the roses');
  // The textarea makes the form long, so `onOpenChange` has to wait for the answer.
  fireEvent.keyDown(document.activeElement!, { key: 'Escape' });
  expect(onOpenChange).not.toHaveBeenCalled();
  confirmSlot.settle(true);
  await waitFor(() => expect(onOpenChange).toHaveBeenCalledWith(false));
});

it('closes when the user leaves its form for another screen', async () => {
  const onOpenChange = vi.fn();
  const dialog = (field: string) => (
    <Dialog open onOpenChange={(open) => onOpenChange(field, open)}>
      <DialogContent>
        <form>
          <input aria-label={field} />
        </form>
      </DialogContent>
    </Dialog>
  );
  render(
    <>
      {dialog('Name')}
      {dialog('Search')}
    </>,
  );
  fireEvent.input(screen.getByLabelText('Name'), { target: { value: 'Ada' } });
  const answer = mayLeaveScreen();
  expect(onOpenChange).not.toHaveBeenCalled();
  confirmSlot.settle(true);
  expect(await answer).toBe(true);
  // The dialog without typed input is left alone.
  expect(onOpenChange.mock.calls).toEqual([['Name', false]]);
});
