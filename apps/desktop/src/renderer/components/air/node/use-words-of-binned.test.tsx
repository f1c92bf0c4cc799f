/*
 * Mounts a small composer, bins its card or leaves it alive, and unmounts it to see whether the
 * unfinished text is held in a dialog. Text is held only when the card is gone and the focus was
 * in its field.
 */
import type { AirBlock } from '@velto/shared/air/spec';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { heldDraftSlot } from '../../ui/hold-unsaved.tsx';
import { AirActionsContext, type AirActions } from '../air-context.ts';
import { useWordsOfBinned } from './use-words-of-binned.ts';

afterEach(() => {
  cleanup();
  // The slot belongs to the module, so a draft still held would be found by the next case.
  heldDraftSlot.settle();
});

/**
 * The data-composer value has to equal draftId, since the hook compares the two to tell whose
 * field has the focus.
 */
function Composer() {
  useWordsOfBinned(() => ({ blockId: 'b', draftId: 'air-b', title: 'Ledger', text: 'Half a sen' }));
  return (
    <div data-composer="air-b">
      <textarea />
    </div>
  );
}

it.each([
  ['binned elsewhere', { deletedAt: 1 }, true, true],
  ['binned here, by a button', { deletedAt: 1 }, false, false],
  ['scrolled out of view', {}, true, false],
])('who writes in a card that is %s goes on in a dialog: %j, %j, %j', (_, fields, isWriting, isHeld) => {
  const blocks = [{ id: 'b', ...fields } as AirBlock];
  const air = { getState: () => ({ canvas: { blocks } }) } as unknown as AirActions;
  const { unmount } = render(<Composer />, {
    wrapper: ({ children }) => <AirActionsContext value={air}>{children}</AirActionsContext>,
  });
  if (isWriting) screen.getByRole('textbox').focus();
  // The hook acts in its cleanup, so unmounting is what triggers the check.
  unmount();
  expect(heldDraftSlot.isAsking()).toBe(isHeld);
});
