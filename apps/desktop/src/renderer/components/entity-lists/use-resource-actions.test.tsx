/*
 * Checks that a slug with a character that has a meaning in URLs survives the link for a new
 * window. The action builds the link, the test takes it apart as a URL, and the route parser has
 * to find the same slug in it.
 */
import { cleanup, renderHook } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { parseRouteToNavigationState } from '../../../shared/route-navigation.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { useResourceActions } from './use-resource-actions.tsx';

it('a skill whose folder is called "c#" opens in a window of its own', () => {
  onTestFinished(cleanup);
  vi.stubGlobal('desktopAPI', { isThinClient: () => false });
  const onOpenUrl = vi.fn<(url: string) => void>();
  const shell = { workspaces: [], activeWorkspaceId: 'w', onOpenUrl } as unknown as AppShellContextType;
  const { result } = renderHook(() => useResourceActions('skill'), {
    wrapper: ({ children }) => <AppShellProvider value={shell}>{children}</AppShellProvider>,
  });
  result.current.actionsOf({ slug: 'c#', name: 'C#', folderPath: '/skills/c#' }).onOpenInNewWindow();
  const { host, pathname, search } = new URL(onOpenUrl.mock.lastCall![0]);
  // An unescaped "#" would start the fragment and swallow the query, leaving `search` empty.
  expect(search).toBe('?window=focused');
  expect(parseRouteToNavigationState(host + pathname)).toMatchObject({ details: { skillSlug: 'c#' } });
});
