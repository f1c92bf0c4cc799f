/*
 * Feeds the draft hook a file without a description through a stubbed `desktopAPI` and checks that
 * the reported problem starts with that field's name.
 */
import { validateFlowInput } from '@velto/shared/flows/validation';
import { renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useFlowDraft } from './use-flow-draft.ts';

afterEach(() => void vi.unstubAllGlobals());

it('says which field of a file is at fault', async () => {
  const file = { id: 'report', title: 'Report', steps: [{ id: 'one', prompt: 'Write it' }] };
  vi.stubGlobal('desktopAPI', { getFlow: async () => ({ yaml: '…', validation: validateFlowInput(file) }) });
  const { result } = renderHook(() => useFlowDraft('ws', 'report'));
  // The file is read asynchronously, so the first render has no problem to show yet.
  await waitFor(() => expect(result.current.fileProblem).toMatch(/^description: /));
});
