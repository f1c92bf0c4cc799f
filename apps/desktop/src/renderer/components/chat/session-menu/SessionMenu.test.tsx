/*
 * Renders the session menu in an open dropdown against the mock client and checks when the item
 * that shows the session's folder is disabled. The two cases differ only in whether the workspace
 * has a remote server.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@velto/ui';
import type { Workspace } from '@velto/shared/config/types';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ActionRegistryProvider } from '../../../actions/registry.tsx';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../../context/ThemeContext.tsx';
import { installMockClient } from '../../../playground/mock/index.ts';
import { SessionMenu } from './SessionMenu.tsx';

// The void keeps the result from Vitest, which looks at what a hook returns.
beforeAll(() => void setupI18n([initReactI18next]));
beforeEach(() => {
  vi.stubGlobal('desktopAPI', undefined);
  installMockClient();
});
// Without it the first case's menu would remain in the document, and the query for a single item
// would find two.
afterEach(cleanup);

test.each([
  ['here', undefined, null],
  ['on another machine', { url: 'ws://server' }, 'true'],
])('the folder of a chat %s opens only where its user would see it', async (_where, remoteServer, disabled) => {
  const workspace = { id: 'w', rootPath: '/w', remoteServer } as Workspace;
  // Just what the menu reads in this test. Having no labels leaves out the label submenu.
  const shell = { workspaces: [workspace], activeWorkspaceId: 'w', labels: [] } as unknown as AppShellContextType;
  render(
    <ThemeProvider>
      <ActionRegistryProvider>
        <AppShellProvider value={shell}>
          <DropdownMenu open>
            <DropdownMenuTrigger>
              <button type="button">Menu</button>
            </DropdownMenuTrigger>
            <StyledDropdownMenuContent>
              <SessionMenu session={{ id: 's', workspaceId: 'w' }} onRename={() => {}} />
            </StyledDropdownMenuContent>
          </DropdownMenu>
        </AppShellProvider>
      </ActionRegistryProvider>
    </ThemeProvider>,
  );
  // Matched by its beginning, because the name of the file manager that follows depends on the
  // platform.
  const item = await screen.findByText(/^Show in /);
  // An enabled item has no such attribute at all, hence null rather than "false" in the table.
  expect(item.closest('[role=menuitem]')?.getAttribute('aria-disabled')).toBe(disabled);
});
