/*
 * Checks that an address typed with spaces and `https:` is tested trimmed and as `wss:`.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useRemoteForm } from './use-remote-form.ts';

afterEach(cleanup);

it('takes the web address of a server for that of its socket', async () => {
  // Without a certificate in the answer, one submit gets through the test.
  const testRemoteConnection = vi.fn(async (..._call: unknown[]) => ({ ok: true, needsWorkspace: true }));
  vi.stubGlobal('desktopAPI', { testRemoteConnection });
  const props = { isCreating: false, onBack: vi.fn(), onCreate: vi.fn(), onUpdate: vi.fn() };
  const { result } = renderHook(() => useRemoteForm(props));
  // Apart from the submit, which has to come from the render that knows the typed values.
  act(() => result.current.type({ url: ' https://team.example:9100 ', token: 'secret' }));
  await act(async () => result.current.submit());
  expect(testRemoteConnection).toHaveBeenCalledWith('wss://team.example:9100', 'secret', undefined);
});
