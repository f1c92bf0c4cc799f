/*
 * Runs the hook on its own, with a session that has only an id and messages and with a partial app
 * shell. The first test opens a tool call and then hands in new messages, so that the overlay has
 * to follow them. The second retries from an error, once for each of two error ids, and reads the
 * arguments that reached onSendMessage.
 */
import type { Message } from '@velto/core/index';
import { act, cleanup, renderHook } from '@testing-library/react';
import { toActivity, type AssistantTurn } from '@velto/ui';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { sendFailureId } from '../../event-processor/helpers.ts';
import { useTurnActions } from './use-turn-actions.ts';

afterEach(cleanup);

const show = (messages: Partial<Message>[], shell: Partial<AppShellContextType> = {}) =>
  renderHook((current) => useTurnActions({ id: 'chat', messages: current } as Partial<Session> as Session), {
    initialProps: messages,
    wrapper: ({ children }) => <AppShellProvider value={shell as AppShellContextType}>{children}</AppShellProvider>,
  });

it('the details of a running call go on with it', () => {
  const call = { id: 'm', role: 'tool', toolUseId: 'call', toolName: 'Bash' } as Message;
  const { result, rerender } = show([call]);
  act(() => result.current.actions.openActivity(toActivity(call), {} as AssistantTurn));
  // The copy shares only its toolUseId with the call that was opened, so the new output can reach
  // the overlay by that id alone.
  rerender([{ ...call, toolResult: 'done' }]);
  expect(result.current.overlay).toMatchObject({ type: 'activity', activity: { content: 'done' } });
  act(() => result.current.closeOverlay());
  expect(result.current.overlay).toBeNull();
});

it.each([
  ['seems not to have arrived keeps its id, so that the server takes it once', sendFailureId('question'), 'question'],
  ['has a failed answer is a new one', 'failure', undefined],
])('a message that is sent again since it %s', (_, errorId, sentId) => {
  const onSendMessage = vi.fn();
  // Only its composer knew the skills of the project folder.
  const skill = { type: 'skill', label: 'Review' };
  // Both error ids lead to this question: one is derived from its id, the other is found by going
  // back from the error to the nearest user message.
  const messages = [
    { id: 'question', role: 'user', content: 'Go on', badges: [skill, { type: 'file', label: 'a.ts' }] },
    { id: errorId, role: 'error', content: 'Connection lost' },
  ] as unknown as Message[];
  const { result } = show(messages, { onSendMessage });
  result.current.actions.retryFrom(errorId);
  expect(onSendMessage.mock.calls[0]!.slice(0, 2)).toEqual(['chat', 'Go on']);
  // The file badge is left out, the skill goes along.
  expect(onSendMessage.mock.calls[0]![4]).toEqual([skill]);
  expect(onSendMessage.mock.calls[0]![6]).toBe(sentId);
});
