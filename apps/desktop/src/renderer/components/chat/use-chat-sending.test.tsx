/*
 * Checks what stopping a running chat does: it reports a failed cancel, names the last user
 * message and gives the right words back to the input. Each test stubs the desktop bridge, mounts
 * the hook through `open` and calls `stop` on the result.
 */
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { toast } from '../ui/toaster.tsx';
import { useChatSending } from './use-chat-sending.ts';

afterEach(cleanup);

/**
 * `isProcessing` must be true, or `stop` returns at once. The shell is empty by default, so a test
 * whose messages have words to give back must pass `giveBackInput`.
 */
function open(messages: object[], shell: object = {}) {
  const chat = { id: 'chat', messages, isProcessing: true } as Partial<Session> as Session;
  const { result } = renderHook(() => useChatSending(chat, () => {}), {
    wrapper: ({ children }) => <AppShellProvider value={shell as AppShellContextType}>{children}</AppShellProvider>,
  });
  return result.current;
}

it('says so when a stop does not reach the server, where the agent works on', async () => {
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('desktopAPI', { cancelProcessing: () => Promise.reject(new Error('Cut')) });
  open([]).stop();
  // The toast follows a rejected promise, so it isn't there yet when `stop` returns.
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
});

it('a stop names the last message that the window knows, also one that waits', () => {
  const cancelProcessing = vi.fn(async () => {});
  vi.stubGlobal('desktopAPI', { cancelProcessing });
  open([
    { id: 'first', role: 'user', content: '' },
    { id: 'waiting', role: 'user', content: '', isQueued: true },
    { id: 'reply', role: 'assistant' },
  ]).stop();
  // `reply` is later but not from the user; `waiting` counts although it is queued.
  expect(cancelProcessing).toHaveBeenCalledWith('chat', false, 'waiting');
});

// In the second case the notice is the latest match for the start of the turn, and as its role is
// not `user`, nothing is given back.
it.each([
  ['the message that is being answered', [], ['Thanks']],
  ['nothing where the agent went on by itself', [{ role: 'info', statusType: 'unprompted_turn' }], []],
])('a stop gives back %s', (_, later, expected) => {
  vi.stubGlobal('desktopAPI', { cancelProcessing: async () => {} });
  const givenBack: string[] = [];
  const giveBackInput = (_id: string, words: string) => void givenBack.push(words);
  open([{ role: 'user', content: 'Thanks' }, { role: 'assistant' }, ...later], { giveBackInput }).stop();
  expect(givenBack).toEqual(expected);
});
