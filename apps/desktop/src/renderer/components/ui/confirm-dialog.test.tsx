/*
 * Renders the real dialog host and answers its questions by button, to check how foreign text is
 * shown and how hasty keys are held off.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { ConfirmDialogHost } from './confirm-dialog.tsx';
import { confirm, confirmUnlessAsking } from './confirm.ts';

// The buttons are found by their English labels, so the translations must be loaded first.
beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('asks about a name that turns its question around in plain sight', async () => {
  const { findByRole } = render(<ConfirmDialogHost />);
  const answer = confirm({ title: 'Delete “\u202Enotes”?', description: '1\u00A0000 files go with it.' });
  const dialog = await findByRole('dialog');
  // The raw string expects the sign spelled out as an escape, while the harmless no-break space
  // below stays itself.
  expect(dialog.textContent).toContain(String.raw`Delete “\u202Enotes”?`);
  expect(dialog.textContent).toContain('1\u00A0000 files');
  (await findByRole('button', { name: 'Cancel' })).click();
  expect(await answer).toBe(false);
});

it('takes no key of those who go on with a form when another program asks', async () => {
  const { findByRole } = render(<ConfirmDialogHost />);
  const yes = () => findByRole('button', { name: 'Confirm' });
  const answer = confirmUnlessAsking({ title: 'Send this message?' });
  fireEvent.keyDown(await yes(), { key: 'x' });
  // A click from code has detail 0, like one from the keyboard, so after the typed letter it is
  // stopped.
  (await yes()).click();
  // Detail 1 stands for a mouse click, which still passes.
  fireEvent.click(await findByRole('button', { name: 'Cancel' }), { detail: 1 });
  expect(await answer).toBe(false);
  // The noted letter belongs to the earlier request object, so keys work again here.
  const next = confirmUnlessAsking({ title: 'Send this message?' });
  (await yes()).click();
  expect(await next).toBe(true);
});
