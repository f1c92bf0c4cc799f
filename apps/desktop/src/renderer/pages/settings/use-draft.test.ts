/*
 * Tests that unsaved changes outlive the component that made them.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { useDraft } from './use-draft.ts';

test('a changed form holds up the close of its window, also from another page, until it is reset', async () => {
  const open = () => renderHook(() => useDraft('proxy', { address: '' }));
  const first = open();
  act(() => first.result.current.change({ address: 'proxy.example' }));
  first.unmount();
  expect(await saveBeforeClose()).toBe(false);

  // A new mount under the same id finds the earlier text, since the changes are kept outside the
  // hook's own state.
  const second = open();
  expect(second.result.current.form).toEqual({ address: 'proxy.example' });
  act(() => second.result.current.reset());
  expect(await saveBeforeClose()).toBe(true);
});
