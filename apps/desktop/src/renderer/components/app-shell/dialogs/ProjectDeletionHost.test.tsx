/*
 * Renders ProjectDeletionHost with a store of its own and checks that hidden sessions don't count
 * as chats of the project.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { sessionMetaMapAtom, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { projectDeletionAtom } from '../../../atoms/shell.ts';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ProjectDeletionHost } from './ProjectDeletionHost.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('asks about the chats that the project shows, and not about the steps of its flows', () => {
  const store = createStore();
  // It belongs to the project being deleted, so only the hidden flag can keep it out of the count.
  const step: SessionMeta = { id: 'step', workspaceId: 'w', projectId: 'p', hidden: true };
  store.set(sessionMetaMapAtom, new Map([[step.id, step]]));
  store.set(projectDeletionAtom, { id: 'p', slug: 'shop', name: 'Shop' });
  // The host reads just this one field of the shell context, so the rest is left out.
  const shell = { activeWorkspaceId: 'w' } as Partial<AppShellContextType> as AppShellContextType;
  render(
    <Provider store={store}>
      <AppShellProvider value={shell}>
        <ProjectDeletionHost />
      </AppShellProvider>
    </Provider>,
  );
  // This text appears only for a count of 0; had the step been counted, the dialog would offer its
  // three choices.
  expect(screen.getByText('This project has no chats and will be deleted.')).toBeTruthy();
});
