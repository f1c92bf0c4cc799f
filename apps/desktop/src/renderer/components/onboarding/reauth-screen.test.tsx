/*
 * Plays through the way out of an ended subscription: from the screen for signing in again, the
 * user adds a local model, and that connection has to become the default. The desktop API is
 * replaced by stubs that share one list of connections.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { ReauthScreen } from './ReauthScreen.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('lets a user whose subscription has ended go on with another connection', async () => {
  const stored = [{ slug: 'claude-max', isDefault: true, isAuthenticated: false }];
  const setDefaultLlmConnection = vi.fn<(slug: string) => Promise<object>>().mockResolvedValue({ success: true });
  const accept = async () => ({ success: true });
  vi.stubGlobal('desktopAPI', {
    isCursorInstalled: async () => ({ installed: false }),
    listLlmConnectionsWithStatus: async () => stored,
    // Reads the list at the time of the call, so a connection added later is included.
    getUsedLlmConnectionSlugs: async () => stored.map(({ slug }) => slug),
    testLlmConnectionSetup: accept,
    setupLlmConnection: async ({ slug }: { slug: string }) => {
      // Added as authenticated but not as default, so making it the default is left to the code
      // under test.
      stored.push({ slug, isDefault: false, isAuthenticated: true });
      return accept();
    },
    setDefaultLlmConnection,
  });
  // Resolved by `onConnected`, so the expectation below also demands that the default was set by
  // then.
  const connected = Promise.withResolvers<void>();
  const connections = stored as LlmConnectionWithStatus[];
  render(<ReauthScreen connections={connections} onConnected={async () => connected.resolve()} />);
  fireEvent.click(screen.getByRole('button', { name: 'Add connection' }));
  fireEvent.click(await screen.findByRole('button', { name: /^Local model/ }));
  fireEvent.click(await screen.findByRole('button', { name: 'Continue' }));
  await connected.promise;
  expect(setDefaultLlmConnection).toHaveBeenCalledExactlyOnceWith('anthropic-api');
});
