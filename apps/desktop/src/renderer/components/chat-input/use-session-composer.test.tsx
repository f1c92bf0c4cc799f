import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ActionRegistryProvider } from '../../actions/registry.tsx';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../context/ThemeContext.tsx';
import { DraftKeeper } from '../../lib/drafts/draft-keeper.ts';
import { installMockClient } from '../../playground/mock/index.ts';
import { FreeFormInput } from './composer/FreeFormInput.tsx';
import { loadEditor } from './editor/open-text-field.ts';
import { useWorkspaceComposer } from './use-session-composer.ts';

afterEach(cleanup);

function Composer({ id }: { id: string }) {
  return <FreeFormInput onSubmit={() => {}} {...useWorkspaceComposer(id)} />;
}

it('shows the draft of a chat that becomes known only after its composer', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  installMockClient();
  await loadEditor();
  const drafts = new DraftKeeper();
  drafts.load({ chat: { text: 'And then' } });
  const { getText: getDraft, setText: onInputChange, hydrateAttachments: hydrateDraftAttachments } = drafts;
  const drafted = { getDraft, onInputChange, hydrateDraftAttachments };
  const shell = { ...drafted, skills: [], llmConnections: [], workspaces: [] } as Partial<AppShellContextType>;
  const draw = (id: string) => (
    <ThemeProvider>
      <ActionRegistryProvider>
        <AppShellProvider value={shell as AppShellContextType}>
          <Composer id={id} />
        </AppShellProvider>
      </ActionRegistryProvider>
    </ThemeProvider>
  );
  const { rerender } = render(draw('unsaved'));
  rerender(draw('chat'));
  await waitFor(() => expect(screen.getByRole('textbox').textContent).toBe('And then'));
});
