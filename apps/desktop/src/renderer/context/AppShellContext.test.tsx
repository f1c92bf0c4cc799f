/*
 * Checks that for a workspace with a remote server `servedRootPath` takes the place of the listed
 * `rootPath`.
 */
import { renderHook } from '@testing-library/react';
import type { Workspace } from '@velto/shared/config/types';
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { AppShellProvider, useActiveWorkspace, type AppShellContextType } from './AppShellContext.tsx';

test('the files of a remote workspace are looked for where its server has them', () => {
  // The presence of `remoteServer` is what makes the hook replace the path. The casts allow giving
  // just the fields that it reads.
  const workspace = { id: 'w', rootPath: '/here', remoteServer: { url: 'ws://server' } } as Workspace;
  const shell = { workspaces: [workspace], activeWorkspaceId: 'w', servedRootPath: '/there' } as AppShellContextType;
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AppShellProvider value={shell}>{children}</AppShellProvider>
  );
  expect(renderHook(useActiveWorkspace, { wrapper }).result.current?.rootPath).toBe('/there');
});
