/*
 * Drives the hook with promises that the tests settle themselves, so that the shown value can be
 * checked while a write or a read is still pending.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { toast } from '../components/ui/toaster.tsx';
import { useSetting } from './use-setting.ts';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

it('shows a change at once, and the last stored value when a later write fails', async () => {
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  const refusal = Promise.withResolvers<unknown>();
  // Just the first read answers. Any later one fails, so the 'good' expected below can come only
  // from what the hook itself recorded as stored.
  const read = vi.fn(() => Promise.reject<string>(new Error('away'))).mockResolvedValueOnce('old');
  const write = async (value: string) => (value === 'bad' ? refusal.promise : undefined);
  const { result } = renderHook(() => useSetting({ initial: '', read, write }));
  await waitFor(() => expect(result.current.value).toBe('old'));
  // Both writes are under way before either ends. 'good' is stored while 'bad' still waits, and
  // with one write left the hook goes on showing 'bad'.
  await act(async () => void Promise.all([result.current.set('good'), result.current.set('bad')]));
  expect(result.current.value).toBe('bad');
  await act(async () => refusal.resolve({ success: false, error: 'read-only' }));
  expect(result.current).toMatchObject({ value: 'good' });
  expect(result.current.error).toBeUndefined();
  expect(told).toHaveBeenCalledOnce();
});

it('drops a read that a change has overtaken', async () => {
  const [late, writing] = [Promise.withResolvers<string>(), Promise.withResolvers<void>()];
  const { result } = renderHook(() =>
    useSetting({ initial: '', read: () => late.promise, write: () => writing.promise }),
  );
  await act(async () => void result.current.set('new'));
  // The read began as turn 1 and the change raised the turn to 2, so this answer no longer
  // matches.
  await act(async () => late.resolve('old'));
  expect(result.current.value).toBe('new');
});
