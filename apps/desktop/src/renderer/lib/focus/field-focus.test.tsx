/*
 * Renders three name fields and a textarea to check what happens to the text and its selection as
 * the focus comes and goes. The fields share the mocks `rename` and `done`, which tell whether a
 * name was taken too early, once or not at all.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { NameField } from '../../components/air/frames/NameField.tsx';
import { NodeTitle } from '../../components/air/node/header/NodeTitle.tsx';
import { RenameDialog } from '../../components/ui/rename-dialog.tsx';
import { Textarea } from '../../components/ui/textarea.tsx';
import { saveBeforeClose } from '../before-close.ts';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

const rename = vi.fn();
const done = vi.fn();

const FIELDS = {
  node: <NodeTitle title="Old" onRename={rename} />,
  frame: <NameField name="Old" placeholder="" onRename={rename} onDone={done} />,
  chat: <RenameDialog open title="Rename" value="Old" onValueChange={rename} onSubmit={done} onOpenChange={done} />,
};

it.each(Object.entries(FIELDS))('goes on with the name of a %s after a look at another program', (_, fields) => {
  render(fields);
  const title = screen.queryByRole('button', { name: 'Old' });
  // A title that shows as a button has to be clicked before its field exists; the others open with
  // the field.
  if (title) fireEvent.click(title);
  const field = screen.getByRole<HTMLInputElement>('textbox');
  expect([document.activeElement, field.selectionStart, field.selectionEnd]).toEqual([field, 0, 3]);
  // A caret in the middle tells the cases apart: selecting again on focus would give 0 and 3, not
  // 2 and 2.
  field.setSelectionRange(2, 2);
  // The window has lost the focus, and its field still is the active one.
  for (const name of ['focusout', 'focusin']) field.dispatchEvent(new FocusEvent(name, { bubbles: true }));
  expect([field.isConnected, field.selectionStart, field.selectionEnd]).toEqual([true, 2, 2]);
  for (const told of [rename, done]) expect(told).not.toHaveBeenCalled();
});

it('goes on behind the text of a field that takes the focus', () => {
  render(<Textarea autoFocus defaultValue="Half a thought" />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  // "Half a thought" has 14 characters, so the caret stands behind the last one.
  expect([document.activeElement, field.selectionStart]).toEqual([field, 14]);
});

it.each([
  ['its page', async () => cleanup()],
  ['the window', saveBeforeClose],
])('takes a name that is still being typed when %s goes', async (_, leave) => {
  for (const fields of [FIELDS.node, FIELDS.frame]) {
    // Both fields call the same mock, so the first one's call would otherwise count for the
    // second.
    rename.mockClear();
    render(fields);
    const title = screen.queryByRole('button', { name: 'Old' });
    if (title) fireEvent.click(title);
    fireEvent.change(screen.getByRole('textbox'), { target: { value: 'New ' } });
    await leave();
    cleanup();
    // The whole list of calls is compared: the name comes without its trailing space, and
    // unmounting after the save must not hand it over again.
    expect(rename.mock.calls).toEqual([['New']]);
  }
});
