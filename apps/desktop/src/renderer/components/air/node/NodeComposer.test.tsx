import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import type { FileAttachment } from '@velto/shared/config/types';
import { expect, it, onTestFinished, vi } from 'vitest';
import { ActionRegistryProvider } from '../../../actions/registry.tsx';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../../context/ThemeContext.tsx';
import { installMockClient } from '../../../playground/mock/index.ts';
import { AirActionsContext, type AirActions } from '../air-context.ts';
import { block } from '../state/canvas-fixture.ts';
import { BlockComposer } from './NodeComposer.tsx';

/** A browser tells of a new selection later; this stand-in does so in the middle of the editor's update. */
const mute = (event: Event) => event.stopImmediatePropagation();

it("keeps a file that is dropped on a block while its prompt's own are being stored", async () => {
  vi.stubGlobal('desktopAPI', undefined);
  document.addEventListener('selectionchange', mute, true);
  onTestFinished(() => {
    cleanup();
    document.removeEventListener('selectionchange', mute, true);
  });
  const stored = Promise.withResolvers<void>();
  installMockClient().answer({
    async uploadAirCanvasAsset(_workspace, _canvas, { filename, relativePath = '' }) {
      await stored.promise;
      return [{ filename, relativePath, absolutePath: '/own', sizeBytes: 1, mimeType: '', uploadedAt: 1 }];
    },
  });
  let files = ['/first'];
  const getState = () => ({ canvas: { blocks: [block('b', { files })] } });
  const updateBlock = (_id: string, patch: { files?: string[] }) => void (files = patch.files ?? files);
  const runBlock = vi.fn(async () => {});
  const shell = {
    getDraft: () => '',
    onInputChange() {},
    onAttachmentsChange() {},
    hydrateDraftAttachments: async () => [{ name: 'own.txt', type: 'text', text: 'x' } as FileAttachment],
    sendFrom: (_id, _text, _files, send) => send(),
    skills: [],
    llmConnections: [],
    workspaces: [],
  } as Partial<AppShellContextType>;
  render(
    <ThemeProvider>
      <ActionRegistryProvider>
        <AppShellProvider value={shell as AppShellContextType}>
          <AirActionsContext value={{ getState, updateBlock, runBlock } as unknown as AirActions}>
            <BlockComposer block={block('b', { files })} onDone={() => {}} />
          </AirActionsContext>
        </AppShellProvider>
      </ActionRegistryProvider>
    </ThemeProvider>,
  );
  await screen.findByText('own.txt');
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
  files = [...files, '/dropped'];
  stored.resolve();
  await waitFor(() => expect(runBlock).toHaveBeenCalled());
  expect(files).toEqual(['/first', '/dropped', '/own']);
});
