import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { useSavedField } from './use-saved-field.ts';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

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

function SlowField({ saved, save }: { saved: string; save: (text: string) => Promise<void> }) {
  return <textarea {...useSavedField(saved, save)} />;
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
  for (const text of ['Write', 'Write in ', 'Write in French']) await type(text);
  expect([screen.getByRole('status').textContent, field.value]).toEqual(['Write in', 'Write in French']);
});

it('keeps what an agent changes in the same text meanwhile', async () => {
  vi.useFakeTimers();
  const save = async (text: string) => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    show(text.trim());
  };
  const { rerender } = render(<SlowField saved="Be brief." save={save} />);
  const show = (saved: string) => rerender(<SlowField saved={saved} save={save} />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  const type = async (text: string) => {
    for (const letter of text) {
      fireEvent.change(field, { target: { value: field.value + letter } });
      await act(() => vi.advanceTimersByTimeAsync(300));
    }
  };
  await type(' Write in');
  act(() => show('Be brief. Write Use tools.'));
  await type(' any language');
  expect(field.value).toBe('Be brief. Write in any language');
  fireEvent.blur(field);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(field.value).toBe('Be brief. Write in any language Use tools.');
});

it('writes nothing twice that is shown as saved before the drive has taken it', async () => {
  vi.useFakeTimers();
  const save = async (text: string) => {
    show(text);
    await new Promise((resolve) => setTimeout(resolve, 5000));
  };
  const { rerender } = render(<SlowField saved="" save={save} />);
  let saved = '';
  const show = (text: string) => rerender(<SlowField saved={(saved = text)} save={save} />);
  for (const value of ['Be', 'Be brief', 'Be brief, please']) {
    fireEvent.change(screen.getByRole('textbox'), { target: { value } });
    await act(() => vi.advanceTimersByTimeAsync(2100));
  }
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(saved).toBe('Be brief, please');
});
