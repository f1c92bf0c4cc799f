/*
 * Renders the transcript of a chat that is not processing and counts how often "Sending" appears.
 * Only a last user message that is pending and not queued should bring it up; the other cases each
 * break one of these conditions.
 */
import type { Message } from '@velto/core/index';
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { groupMessagesByTurn } from '@velto/ui';
import type { ComponentProps } from 'react';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { Transcript } from './Transcript.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
// The queries search the whole document, so what one case has drawn must be gone before the next
// one counts.
afterEach(cleanup);

const sent = { id: 'm', role: 'user', content: 'Look', timestamp: 1, isPending: true } as Message;
/**
 * Stands after the sent message, so the last one is no longer the user's, although the sent one is
 * still pending.
 */
const failure = { id: 'm-failed', role: 'error', content: 'No line', timestamp: 2 } as Message;

it.each([
  // Once for the eyes, and once with the message for a screen reader.
  ['is on its way', [sent], 2],
  ['is marked as waiting', [{ ...sent, isQueued: true }], 0],
  ['could not leave', [{ ...sent, isUnsent: true }, failure], 0],
  ['has arrived', [{ ...sent, isPending: false }], 0],
])('while a message %s, a chat at rest says so', (_, messages, times) => {
  // Holds just what these cases read, hence the cast. Two visible turns leave room for the longest
  // list.
  const props = {
    session: { id: 's', isProcessing: false, messages },
    turns: groupMessagesByTurn(messages),
    view: { visibleCount: 2, passed: { inTurn: new Set(), wanted: new Set() } },
    search: { matchingTurns: new Set() },
    selection: {},
    actions: {},
  } as unknown as ComponentProps<typeof Transcript>;
  render(<Transcript {...props} />, {
    wrapper: ({ children }) => <AppShellProvider value={{} as AppShellContextType}>{children}</AppShellProvider>,
  });
  expect(screen.queryAllByText('Sending')).toHaveLength(times);
});
