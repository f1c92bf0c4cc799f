/*
 * Renders the hook with a project scoped in the store and the server's defaults stubbed. It checks
 * that the project reaches the request and that its folder wins over that of the workspace.
 */
import { renderHook, waitFor } from '@testing-library/react';
import type { LoadedProject } from '@velto/shared/projects/types';
import { createStore, Provider } from 'jotai';
import type { PropsWithChildren } from 'react';
import { expect, test, vi } from 'vitest';
import { projectLists } from '../atoms/entities/workspace-entities.ts';
import { windowWorkspaceIdAtom } from '../atoms/sessions/sessions.ts';
import { scopedProjectIdAtom } from '../atoms/shell.ts';
import { useNewChatOptions } from './use-new-chat-options.ts';

test('a chat that is begun beside the chats of a project belongs to it and works in its folder', async () => {
  const project = { config: { id: 'p', workingDirectory: '/taxes' } } as LoadedProject;
  // Subscribing has to return a function, as the effects call it to unsubscribe when the hook
  // unmounts.
  const listen = () => () => {};
  vi.stubGlobal('desktopAPI', {
    getWorkspaceSettings: async () => ({ workingDirectory: '/home' }),
    getDefaultThinkingLevel: async () => 'low',
    getProjects: async () => [project],
    onProjectsChanged: listen,
    onReconnected: listen,
  });
  const store = createStore();
  store.set(windowWorkspaceIdAtom, 'w');
  void store.set(projectLists('w'), [project]);
  store.set(scopedProjectIdAtom, 'p');
  const wrapper = ({ children }: PropsWithChildren) => <Provider store={store}>{children}</Provider>;
  const { result, unmount } = renderHook(() => useNewChatOptions('w'), { wrapper });
  // The settings name no level, so 'low' comes from the general default. All defaults are set in
  // one go, so '/home' has arrived by now and '/taxes' below really overrides it.
  await waitFor(() => expect(result.current.shown.thinkingLevel).toBe('low'));
  expect(result.current.requested()).toMatchObject({ projectId: 'p' });
  expect(result.current.shown).toMatchObject({ workingDirectory: '/taxes' });
  unmount();
});
