/*
 * Exercises opening files from links and filing them in folders. Reads are held back through
 * promises that the test settles itself, which fixes the order in which clicks and results meet.
 * The folder cases work on `localStorage` directly, as a second window would, so it is cleared
 * after each test.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { toast } from '../components/ui/toaster.tsx';
import { useFileFolders } from './use-file-folders.ts';
import { useLinkInterceptor, type LinkInterceptorOptions } from './use-link-interceptor.ts';

afterEach(() => {
  cleanup();
  localStorage.clear();
});

it('previews the file that was clicked last, and opens others outside', async () => {
  // Stays open until the test resolves it, so a later click can overtake this read.
  const slow = Promise.withResolvers<string>();
  const readFile = (path: string) => (path === 'slow.md' ? slow.promise : Promise.reject(new Error('gone')));
  const options = { readFile, openFileExternal: vi.fn() } as unknown as LinkInterceptorOptions;
  const { result } = renderHook(() => useLinkInterceptor(options));
  const first = result.current.handleOpenFile('slow.md');
  await act(() => result.current.handleOpenFile('App.TSX'));
  // The text of the first click comes after the second has been handled, and must not replace its
  // preview.
  slow.resolve('late');
  await act(() => first);
  await act(() => result.current.handleOpenFile('a.zip'));
  // The capital letters of `App.TSX` don't hinder the match of its language. Its read failed, so
  // the preview carries the error text.
  expect(result.current.previewState).toMatchObject({ type: 'code', language: 'tsx', error: 'gone' });
  expect(options.openFileExternal).toHaveBeenCalledExactlyOnceWith('a.zip');
});

it('shows that a file takes its time, and forgets it when the user does not want to wait', async () => {
  vi.useFakeTimers();
  const loading = vi.spyOn(toast, 'loading').mockReturnValue('notice');
  const dismiss = vi.spyOn(toast, 'dismiss').mockReturnValue();
  const slow = Promise.withResolvers<string>();
  const options = { readFile: () => slow.promise } as unknown as LinkInterceptorOptions;
  const { result } = renderHook(() => useLinkInterceptor(options));
  const opened = result.current.handleOpenFile('/logs/large.md');
  // Skips the delay before the notice. Real timers return right after, so that the awaited steps
  // below run normally.
  vi.runAllTimers();
  vi.useRealTimers();
  expect(loading.mock.lastCall?.[1]).toMatchObject({ description: 'large.md' });
  // Closing the notice means not wanting to wait, so the text that arrives afterwards opens no
  // preview.
  loading.mock.lastCall?.[1]?.onDismiss?.();
  expect(dismiss).toHaveBeenCalledWith('notice');
  slow.resolve('late');
  await act(() => opened);
  expect(result.current.previewState).toBeNull();
});

it('keeps what another window has filed meanwhile', () => {
  const { result } = renderHook(() => useFileFolders('w'));
  const folders = ['kept', 'gone'].map((id) => ({ id, name: id }));
  // Written after the hook has rendered and without any event, so the hook can keep these folders
  // only by reading the storage again when it changes something.
  localStorage.setItem('velto.fileFolders.w', JSON.stringify({ folders, assignments: { a: 'kept', b: 'gone' } }));
  act(() => result.current.assign(['c'], 'kept'));
  act(() => result.current.deleteFolder('gone'));
  // Deleting a folder also removes the assignments to it: `b` is gone, while `a` and the newly
  // filed `c` stay.
  const expected = { folders: [folders[0]], assignments: { a: 'kept', c: 'kept' } };
  expect(JSON.parse(localStorage.getItem('velto.fileFolders.w')!)).toEqual(expected);
  expect(result.current.folderOf('c')).toBe('kept');
});
