/*
 * Checks that a relative file link in an agent's text opens from the working folder of that
 * agent's chat, at the line given in the link.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { AgentText } from './AgentText.tsx';

afterEach(cleanup);

it("starts from the folder of the agent's chat where its text is shown elsewhere", async () => {
  // The folder is made from the id, so `/work/step` in the result shows that `sessionId` was the
  // one asked for.
  const getSessionMessages = async (id: string) => ({ workingDirectory: `/work/${id}` });
  // Neither lookup finds a file, which leaves the folder joined with the link as the path to open.
  vi.stubGlobal('desktopAPI', { getSessionMessages, statFile: async () => null, searchFiles: async () => [] });
  const shell = { onOpenFile: vi.fn<(path: string, line?: number) => void>() };
  const { getByRole } = render(
    <AppShellProvider value={shell as Partial<AppShellContextType> as AppShellContextType}>
      <AgentText text="See [the report](report.md:3)" sessionId="step" />
    </AppShellProvider>,
  );
  fireEvent.click(getByRole('link'));
  // The click first asks for the session, so the file is opened some time after the event.
  await vi.waitFor(() => expect(shell.onOpenFile).toHaveBeenCalledWith('/work/step/report.md', 3));
});
