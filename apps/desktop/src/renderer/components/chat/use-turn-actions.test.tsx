import type { Message } from '@velto/core/index';
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { sendFailureId } from '../../event-processor/helpers.ts';
import { useTurnActions } from './use-turn-actions.ts';

afterEach(cleanup);

it.each([
  ['seems not to have arrived keeps its id, so that the server takes it once', sendFailureId('question'), 'question'],
  ['has a failed answer is a new one', 'failure', undefined],
])('a message that is sent again since it %s', (_, errorId, sentId) => {
  const onSendMessage = vi.fn();
  const messages = [
    { id: 'question', role: 'user', content: 'Go on' },
    { id: errorId, role: 'error', content: 'Connection lost' },
  ] as Message[];
  const chat = { id: 'chat', messages } as Partial<Session> as Session;
  const shell = { onSendMessage } as Partial<AppShellContextType> as AppShellContextType;
  const { result } = renderHook(() => useTurnActions(chat), {
    wrapper: ({ children }) => <AppShellProvider value={shell}>{children}</AppShellProvider>,
  });
  result.current.actions.retryFrom(errorId);
  expect(onSendMessage.mock.calls[0]!.slice(0, 2)).toEqual(['chat', 'Go on']);
  expect(onSendMessage.mock.calls[0]![6]).toBe(sentId);
});
