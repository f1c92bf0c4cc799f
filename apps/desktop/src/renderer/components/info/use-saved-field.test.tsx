import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { useSavedField } from './use-saved-field.ts';

afterEach(cleanup);

function Instructions() {
  const [saved, setSaved] = useState('');
  const field = useSavedField(saved, async (text) => setSaved(text.trim()));
  return (
    <>
      <textarea {...field} />
      <output>{saved}</output>
      <button onClick={() => setSaved('Changed elsewhere')} />
    </>
  );
}

it('keeps the space that was typed last, until the text is changed elsewhere', async () => {
  render(<Instructions />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  fireEvent.change(field, { target: { value: 'Write in ' } });
  fireEvent.blur(field);
  await vi.waitFor(() => expect(screen.getByRole('status').textContent).toBe('Write in'));
  expect(field.value).toBe('Write in ');
  fireEvent.click(screen.getByRole('button'));
  expect(field.value).toBe('Changed elsewhere');
});
