/*
 * Runs the dialog through a change of transport and checks what it hands to onSave.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { TriggerDialog } from './TriggerDialog.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('a signed webhook that becomes a poll is no longer signed', () => {
  // Has to return a promise, since the dialog chains a catch onto the result.
  const onSave = vi.fn().mockResolvedValue(undefined);
  const auth = { kind: 'hmac-sha256', header: 'x-signature' } as const;
  const editing = { id: 'news', transport: 'webhook', auth } as const;
  render(<TriggerDialog isRemote={false} editing={editing} takenIds={[]} onSave={onSave} onCancel={() => {}} />);
  fireEvent.click(screen.getByText('Poll'));
  // A poll needs an http or https address, and Save stays disabled without one. The interval keeps
  // the 60 the form starts with.
  fireEvent.change(screen.getByLabelText('Address'), { target: { value: 'https://news.test/feed' } });
  fireEvent.click(screen.getByRole('button', { name: 'Save' }));
  // lastCall is the list of arguments, hence the array around the one expected trigger.
  expect(onSave.mock.lastCall).toMatchObject([{ id: 'news', transport: 'poll', auth: undefined }]);
});
