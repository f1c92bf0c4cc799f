/*
 * Tests the two composer hooks inside the providers that they read from. The first test mounts the
 * real input and looks at the text in its field. The second runs the hook alone and answers the
 * request for a new label through the jotai store, in place of the dialog.
 */
import { act, cleanup, render, renderHook, screen, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import type { PropsWithChildren } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { ActionRegistryProvider } from '../../actions/registry.tsx';
import { newLabelAtom } from '../../atoms/shell.ts';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { ThemeProvider } from '../../context/ThemeContext.tsx';
import { DraftKeeper } from '../../lib/drafts/draft-keeper.ts';
import { installMockClient } from '../../playground/mock/index.ts';
import { FreeFormInput } from './composer/FreeFormInput.tsx';
import { loadEditor } from './editor/open-text-field.ts';
import { useSessionComposer, useWorkspaceComposer } from './use-session-composer.ts';

// The global is cleared before the mock client goes in, so that a test does not start with what an
// earlier one left there.
beforeEach(() => {
  vi.stubGlobal('desktopAPI', undefined);
  installMockClient();
});
afterEach(cleanup);

/**
 * A test that wants to read atoms passes its own store; otherwise each wrapper gets a fresh one.
 */
const inWindow = (shell: Partial<AppShellContextType>, store = createStore()) =>
  function Window({ children }: PropsWithChildren) {
    // The cast admits a partial shell, so a test gives only the callbacks it reaches. The lists
    // have defaults because `useSessionComposer` reads `llmConnections.length` on every render.
    const value = { skills: [], llmConnections: [], workspaces: [], ...shell } as unknown as AppShellContextType;
    return (
      <Provider store={store}>
        <ThemeProvider>
          <ActionRegistryProvider>
            <AppShellProvider value={value}>{children}</AppShellProvider>
          </ActionRegistryProvider>
        </ThemeProvider>
      </Provider>
    );
  };

function Composer({ id }: { id: string }) {
  return <FreeFormInput onSubmit={() => {}} {...useWorkspaceComposer(id)} />;
}

// The rerender keeps `Composer` mounted and changes only its id, from one without a draft to one
// with "And then". The draft effect of `useWorkspaceComposer` has to run again for the new id.
it('shows the draft of a chat that becomes known only after its composer', async () => {
  await loadEditor();
  const drafts = new DraftKeeper();
  drafts.load({ chat: { text: 'And then' } });
  const { getText: getDraft, setText: onInputChange, hydrateAttachments: hydrateDraftAttachments } = drafts;
  const wrapper = inWindow({ getDraft, onInputChange, hydrateDraftAttachments });
  const { rerender } = render(<Composer id="unsaved" />, { wrapper });
  rerender(<Composer id="chat" />);
  await waitFor(() => expect(screen.getByRole('textbox').textContent).toBe('And then'));
});

// `onCreated` comes from the first render, when the chat had no labels. By the time it is called
// the agent has set `bug`, so a callback that used the labels of its own render would send
// `['urgent']` and lose the other.
it('adds a new label to those that the agent has set while the user named it', () => {
  const onSessionLabelsChange = vi.fn();
  const store = createStore();
  const { result, rerender } = renderHook(
    (labels) => useSessionComposer({ id: 'chat', messages: [], labels } as unknown as Session),
    { initialProps: [] as string[], wrapper: inWindow({ getDraft: () => '', onSessionLabelsChange }, store) },
  );
  result.current.onAddLabel('Urgent');
  const { onCreated } = store.get(newLabelAtom)!;
  rerender(['bug']);
  act(() => onCreated!('urgent'));
  expect(onSessionLabelsChange).toHaveBeenCalledExactlyOnceWith('chat', ['bug', 'urgent']);
});
