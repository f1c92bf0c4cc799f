/*
 * Checks that the rename dialog reports typing only while it is open and not busy, by going
 * through the open, busy and closed states with the same field.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { RenameDialog } from './rename-dialog.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('takes no letters once it is answered, which would open it again', () => {
  const onValueChange = vi.fn();
  // The value stays 'Kept' throughout, as the mock stores nothing.
  const props = { title: 'New folder', value: 'Kept', onValueChange, onOpenChange: vi.fn(), onSubmit: vi.fn() };
  const { rerender } = render(<RenameDialog {...props} open />);
  const field = screen.getByRole('textbox');
  const type = (value: string) => fireEvent.input(field, { target: { value } });
  type('Kept a');
  rerender(<RenameDialog {...props} open busy />);
  type('Kept ab');
  rerender(<RenameDialog {...props} open={false} />);
  // After closing, the field may already be gone from the page, and then there is nothing to type
  // into.
  if (field.isConnected) type('Kept abc');
  expect(onValueChange.mock.calls).toEqual([['Kept a']]);
});
