import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { toast } from '../ui/toaster.tsx';
import { useChatSending } from './use-chat-sending.ts';

afterEach(cleanup);

it('says so when a stop does not reach the server, where the agent works on', async () => {
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('desktopAPI', { cancelProcessing: () => Promise.reject(new Error('Cut')) });
  const chat = { id: 'chat', messages: [], isProcessing: true } as Partial<Session> as Session;
  const { result } = renderHook(() => useChatSending(chat, () => {}), {
    wrapper: ({ children }) => <AppShellProvider value={{} as AppShellContextType}>{children}</AppShellProvider>,
  });
  result.current.stop();
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
});
