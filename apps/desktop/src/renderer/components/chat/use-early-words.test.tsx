/*
 * Checks that a draft moves to the session once that session has an id. A real `DraftKeeper`
 * stands behind the partial shell, so the result is read from the keeper itself.
 */
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { DraftKeeper } from '../../lib/drafts/draft-keeper.ts';
import { useEarlyWords } from './use-early-words.ts';

afterEach(cleanup);

it('words written while the first message makes a chat are the draft of that chat', () => {
  vi.stubGlobal('desktopAPI', { setDraft: async () => null });
  const drafts = new DraftKeeper();
  const { setText, getText, giveBack } = drafts;
  const shell = { getDraft: getText, onInputChange: setText, giveBackInput: giveBack } as Partial<AppShellContextType>;
  // The first render has no id, so the hook leaves the draft alone until the rerender supplies
  // one.
  const { rerender } = renderHook(({ id }: { id?: string }) => useEarlyWords('new', id), {
    initialProps: {},
    wrapper: ({ children }) => <AppShellProvider value={shell as AppShellContextType}>{children}</AppShellProvider>,
  });
  setText('new', 'And also');
  rerender({ id: 'chat' });
  expect([getText('new'), getText('chat')]).toEqual(['', 'And also']);
  drafts.flush();
});
