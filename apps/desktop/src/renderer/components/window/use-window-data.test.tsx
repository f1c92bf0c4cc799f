/*
 * Renders the hook over a stubbed bridge that refuses the workspace settings.
 */
import { renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useWorkspaceData } from './use-window-data.ts';

afterEach(() => vi.unstubAllGlobals());

it('knows the key that sends while the server of the workspace is out of reach', async () => {
  const getWorkspaceSettings = () => Promise.reject(new Error('Not connected'));
  vi.stubGlobal('desktopAPI', { getWorkspaceSettings, getSendMessageKey: async () => 'cmd-enter' });
  // Made once outside the callback, since a new array at each render would make the settings be
  // read again.
  const connections: [] = [];
  const { result } = renderHook(() => useWorkspaceData('w', connections));
  await waitFor(() => expect(result.current.sendMessageKey).toBe('cmd-enter'));
});
