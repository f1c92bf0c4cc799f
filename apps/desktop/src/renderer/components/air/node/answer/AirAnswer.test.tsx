/*
 * Checks that a click on a relative link in an answer hands the file, resolved against the active
 * workspace's folder, to the app's own opener when the platform offers no external one.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { Workspace } from '@velto/shared/config/types';
import { PlatformProvider } from '@velto/ui';
import { afterEach, expect, it, vi } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../../../context/AppShellContext.tsx';
import { AirAnswer } from './AirAnswer.tsx';

afterEach(cleanup);

it('opens a linked file in the window where no other program reaches it', () => {
  const workspaces = [{ id: 'w', rootPath: '/w' } as Workspace];
  const onOpenFile = vi.fn();
  render(
    <PlatformProvider actions={{ onOpenFile }}>
      <AppShellProvider value={{ workspaces, activeWorkspaceId: 'w' } as AppShellContextType}>
        <AirAnswer text="All is in [the report](docs/report.md)." />
      </AppShellProvider>
    </PlatformProvider>,
  );
  fireEvent.click(screen.getByRole('link'));
  // The root /w and docs/report.md give /w/docs/report.md, and the exact match also proves that no
  // line number is passed along.
  expect(onOpenFile).toHaveBeenCalledExactlyOnceWith('/w/docs/report.md');
});
