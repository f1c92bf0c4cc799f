/*
 * Renders error messages with buttons and checks what a click sets off: a message sent to the
 * chat, a move to the settings, or a change in the jotai store. Messages, sessions and the shell
 * are partial objects cast to their full types, holding just what a test needs. The second and
 * third tests have no shell around the component, which it must bear.
 */
import type { Message } from '@velto/core/index';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { Session } from '../../../../shared/types.ts';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { connectionWizardAtom, settingsScopeAtom } from '../../../atoms/shell.ts';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { onNavigate } from '../../../lib/navigate.ts';
import { ErrorMessage } from './ErrorMessage.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('offers to compact a conversation that is too long, once, and nothing that it cannot do', () => {
  const onSendMessage = vi.fn();
  // Just the first of these can run here: "/workspace" matches no known command, and "retry" needs
  // an `onRetry`, which is not passed. `getByRole` throws when it finds more than one button, so
  // it proves the other two are absent.
  const errorActions = [
    { key: 'c', label: 'Compact', command: '/compact' },
    { key: 'w', label: 'Open workspace menu', command: '/workspace' },
    { key: 'r', label: 'Retry', action: 'retry' },
  ];
  render(
    <AppShellProvider value={{ onSendMessage } as Partial<AppShellContextType> as AppShellContextType}>
      <ErrorMessage sessionId="s" message={{ id: 'e', content: 'Too long', errorActions } as Message} />
    </AppShellProvider>,
  );
  // Imitates a double click, whose clicks carry `detail` 1 and 2; the second must not send the
  // command again.
  for (const detail of [1, 2]) fireEvent.click(screen.getByRole('button'), { detail });
  expect(onSendMessage).toHaveBeenCalledExactlyOnceWith('s', '/compact');
});

it('leads to the connections, which the settings of a workspace lack', () => {
  const store = createStore();
  // Starts in the other scope, so that the last expectation shows the click itself changed it to
  // "app".
  store.set(settingsScopeAtom, 'workspace');
  const errorActions = [{ key: 's', label: 'Settings', action: 'settings' }];
  render(
    <Provider store={store}>
      <ErrorMessage sessionId="s" message={{ id: 'e', content: 'Key refused', errorActions } as Message} />
    </Provider>,
  );
  const went = vi.fn();
  // The listener is removed right after the click, so that it does not outlive this test.
  const stop = onNavigate(went);
  fireEvent.click(screen.getByRole('button'));
  stop();
  expect(went).toHaveBeenCalledWith('settings/ai', {});
  expect(store.get(settingsScopeAtom)).toBe('app');
});

it("signs in again at the connection of a flow's step, which no list of chats has", () => {
  const store = createStore();
  // The session is put into its own atom and nowhere else, so the slug "second" can only come from
  // there.
  store.set(sessionAtomFamily('step'), { id: 'step', llmConnection: 'second' } as Session);
  const errorActions = [{ key: 's', label: 'Update credentials', action: 'reauth' }];
  render(
    <Provider store={store}>
      <ErrorMessage sessionId="step" message={{ id: 'e', content: 'Key refused', errorActions } as Message} />
    </Provider>,
  );
  fireEvent.click(screen.getByRole('button'));
  expect(store.get(connectionWizardAtom)).toEqual({ kind: 'reauth', slug: 'second' });
});
