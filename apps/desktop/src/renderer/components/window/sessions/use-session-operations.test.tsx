import { cleanup, renderHook } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import { sessionMetaMapAtom } from '../../../atoms/sessions.ts';
import * as questions from '../../ui/confirm-dialog.tsx';
import { useSessionOperations } from './use-session-operations.ts';

afterEach(cleanup);

it.each([
  ['that is listed as empty', { messageCount: 0 }, true],
  ['whose first answer failed', { messageCount: 1 }, false],
  ['that the list lacks', undefined, false],
])('a chat %s (%j) is deleted without a yes: %s', async (_what, fields, isDeleted) => {
  const deleteSession = vi.fn(async () => undefined);
  vi.stubGlobal('desktopAPI', { deleteSession });
  vi.spyOn(questions, 'confirm').mockResolvedValue(false);
  const store = createStore();
  if (fields) store.set(sessionMetaMapAtom, new Map([['s', { id: 's', workspaceId: 'w', ...fields }]]));
  const { result } = renderHook(() => useSessionOperations('w', 'slug'), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  expect(await result.current.onDeleteSession('s')).toBe(isDeleted);
  expect(deleteSession).toHaveBeenCalledTimes(Number(isDeleted));
});
