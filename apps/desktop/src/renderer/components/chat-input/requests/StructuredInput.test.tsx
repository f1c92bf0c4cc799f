import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { StructuredResponse } from './structured-input.ts';
import { StructuredInput } from './StructuredInput.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('does not take the second half of a double click as consent to the next request', () => {
  const onResponse = vi.fn<(response: StructuredResponse) => void>();
  const state = { type: 'admin_approval', data: { command: 'installer -pkg next.pkg' } } as const;
  render(<StructuredInput state={state} takesFocus={false} onResponse={onResponse} />);
  const approve = screen.getByRole('button', { name: 'Approve' });
  fireEvent.click(approve, { detail: 2 });
  expect(onResponse).not.toHaveBeenCalled();
  fireEvent.click(approve, { detail: 1 });
  expect(onResponse.mock.calls).toEqual([[{ type: 'admin_approval', approved: true }]]);
});

it('takes no yes to changes that are still being read or drawn, and names their file', async () => {
  const data = {
    requestId: 'r',
    sessionId: 's',
    toolName: 'Write',
    command: '/a/notes.md',
    description: 'Write a file',
  };
  const state = { type: 'permission', data, changes: null } as const;
  const { container, rerender } = render(<StructuredInput state={state} takesFocus={false} onResponse={() => {}} />);
  const isDisabled = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;
  const disabled = () => ['Allow', 'Always Allow', 'Deny'].map(isDisabled);
  expect(disabled()).toEqual([true, true, false]);
  expect(container.textContent).toContain('/a/notes.md');
  const change = { id: 'c', filePath: data.command, toolType: 'Write', original: '', modified: 'new' } as const;
  rerender(<StructuredInput state={{ ...state, changes: [change] }} takesFocus={false} onResponse={() => {}} />);
  expect(disabled()).toEqual([true, true, false]);
  await waitFor(() => expect(disabled()).toEqual([false, false, false]));
  expect(container.querySelector('diffs-container')?.shadowRoot?.textContent).toContain('new');
});

it('names the machines that get a key, whatever its source is called', () => {
  const source = { sourceSlug: 'bank', sourceName: 'bank.example', sourceUrl: 'https://bank.example@other.example/' };
  const otherReceivers = ['https://renew.example/token', 'https://other.example/token'];
  const data = { type: 'credential', requestId: 'r', sessionId: 's', ...source, otherReceivers } as const;
  render(<StructuredInput state={{ type: 'credential', data }} takesFocus={false} onResponse={() => {}} />);
  expect(screen.getByText(/will be sent to/).textContent).toBe(
    'Your credentials will be sent to other.example, renew.example',
  );
});
