/*
 * Renders the header actions with a mock client and checks that the folder button lists the
 * folders kept under the id of the active workspace. The chat's own workspaceId differs on
 * purpose, as it does for a remote server.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { SessionMeta } from '../../../atoms/sessions/session-meta.ts';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../../context/ThemeContext.tsx';
import { KEYS, set } from '../../../lib/storage.ts';
import { installMockClient } from '../../../playground/mock/index.ts';
import { ChatActions } from './ChatActions.tsx';

// The void drops the return value, which Vitest would otherwise await, or call as a cleanup if it
// were a function.
beforeAll(() => void setupI18n([initReactI18next]));
afterEach(() => {
  cleanup();
  localStorage.clear();
});

it('offers the folders that were chosen in the composer, also in a remote workspace', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  installMockClient();
  // The folder is stored under 'w' and not under 'id-on-the-server', so looking it up by
  // meta.workspaceId would find nothing.
  set(KEYS.recentWorkingDirs, ['/srv/shop'], 'w');
  const shell = { activeWorkspaceId: 'w' } as Partial<AppShellContextType> as AppShellContextType;
  const meta: SessionMeta = { id: 'chat', workspaceId: 'id-on-the-server' };
  render(
    <ThemeProvider>
      <AppShellProvider value={shell}>
        <ChatActions meta={meta} onSelectMessages={() => undefined} />
      </AppShellProvider>
    </ThemeProvider>,
  );
  fireEvent.click(screen.getByRole('button', { name: 'Work in a folder' }));
  expect(await screen.findByText('shop')).toBeTruthy();
});
