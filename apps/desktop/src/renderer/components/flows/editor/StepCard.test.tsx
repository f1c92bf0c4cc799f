/*
 * Renders one step card against a mocked client, gives its composer a file, and checks which paths
 * reach `onChange` on a local and on a remote server.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ActionRegistryProvider } from '../../../actions/registry.tsx';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../../context/ThemeContext.tsx';
import { installMockClient } from '../../../playground/mock/index.ts';
import { loadEditor } from '../../chat-input/editor/open-text-field.ts';
import { blankForm } from '../form/flow-form.ts';
import { StepCard } from './StepCard.tsx';

beforeEach(() => void vi.stubGlobal('desktopAPI', undefined));
afterEach(cleanup);

test.each([
  ['local', ['/home/list.txt']],
  ['remote', []],
] as const)('a step on a %s server takes a file of this machine if it can read it', async (mode, attachments) => {
  await loadEditor();
  installMockClient().answer({
    // The path is absolute in both cases, so only the server's mode decides whether it is kept.
    getFilePath: ({ name }) => `/home/${name}`,
    getTransportConnectionState: async () => ({ mode, status: 'connected', url: '', attempt: 0, updatedAt: 0 }),
  });
  const form = blankForm('One');
  const shell = { llmConnections: [], workspaces: [] } as unknown as AppShellContextType;
  const onChange = vi.fn();
  const { container } = render(
    <ThemeProvider>
      <ActionRegistryProvider>
        <AppShellProvider value={shell}>
          <StepCard
            step={form.steps[0]!}
            isAdded={false}
            graph={form.steps}
            form={form}
            fallbackModel=""
            onChange={onChange}
            onRemove={() => {}}
          />
        </AppShellProvider>
      </ActionRegistryProvider>
    </ThemeProvider>,
  );
  // The window has learnt where its server is.
  await act(async () => {});
  // An unknown mode counts as local. Fired before the connection state had arrived, this change
  // would let the remote case keep its path.
  fireEvent.change(container.querySelector('input[type=file]')!, { target: { files: [new File(['x'], 'list.txt')] } });
  // The file is read asynchronously, hence the wait. A refused file is still reported, as an empty
  // list rather than as no call at all.
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledWith({ attachments }));
});
