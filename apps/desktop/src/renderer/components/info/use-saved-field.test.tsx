/*
 * Drives `useSavedField` through two small components, one that trims what it stores and one whose
 * saved value arrives late. The tests check that the text on screen survives a save, that a
 * textarea is saved during typing, and that late values do not overwrite newer text.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { useSavedField } from './use-saved-field.ts';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Trimming makes the stored text differ from the typed one, and the button changes the saved text
 * without the field.
 */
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

it('saves a long text while it is being written, and goes on with it', async () => {
  vi.useFakeTimers();
  render(<Instructions />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  const type = async (value: string) => {
    fireEvent.change(field, { target: { value } });
    await act(() => vi.advanceTimersByTimeAsync(1500));
  };
  // The first change starts the 2000 ms timer, which sends `Write in ` at 2000. `Write in French`
  // comes at 3000 and would be sent at 5000, but the test ends at 4500.
  for (const text of ['Write', 'Write in ', 'Write in French']) await type(text);
  expect([screen.getByRole('status').textContent, field.value]).toEqual(['Write in', 'Write in French']);
});

function SlowField({ saved, save }: { saved: string; save: (text: string) => Promise<void> }) {
  return <textarea {...useSavedField(saved, save)} />;
}

it('stores a long text whole while a slow line still shows what was saved before', async () => {
  vi.useFakeTimers();
  let stored = '';
  const save = async (text: string) => {
    stored = text;
    // The save settles at once, while the `saved` property follows five seconds later.
    setTimeout(() => rerender(<SlowField saved={text} save={save} />), 5000);
  };
  const { rerender } = render(<SlowField saved="" save={save} />);
  // Each text gets 2100 ms, enough for its own save. `Be` is sent at 2000 and comes back at 7000,
  // when the last text, typed at 6300, is still unsent; that one goes out at 8300.
  for (const value of ['Be', 'Be brief', 'Be brief, please', 'Be brief, please, always']) {
    fireEvent.change(screen.getByRole('textbox'), { target: { value } });
    for (let waited = 0; waited < 2100; waited += 300) await act(() => vi.advanceTimersByTimeAsync(300));
  }
  expect(stored).toBe('Be brief, please, always');
});
