/*
 * Fills in the form against a mock client, and checks that a taken folder name gives way to a
 * numbered one in the folder the user picked.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { installMockClient } from '../../playground/mock/index.ts';
import { CreateNewStep } from './CreateNewStep.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it('never opens a workspace that stands in the chosen folder in place of the new one', async () => {
  vi.stubGlobal('desktopAPI', undefined);
  installMockClient().answer({
    openFolderDialog: async () => '/elsewhere',
    // Only `/elsewhere/workspace` is taken, so the search goes on to `workspace-2`.
    checkWorkspaceSlug: async (slug, folder) => ({ exists: `${folder}/${slug}` === '/elsewhere/workspace', path: '' }),
  });
  const onCreate = vi.fn(async () => undefined);
  render(<CreateNewStep isCreating={false} onBack={vi.fn()} onCreate={onCreate} />);
  fireEvent.click(screen.getByRole('radio', { name: /Choose a location/ }));
  fireEvent.click(screen.getByText('Browse'));
  // The dialog answers through a promise, so the path has to be shown before the form is
  // submitted.
  await screen.findByText('/elsewhere');
  const name = screen.getByRole<HTMLInputElement>('textbox');
  // Without Latin letters the name takes the path through `firstFree`, and still reaches
  // `onCreate` unchanged.
  fireEvent.change(name, { target: { value: '会議' } });
  fireEvent.submit(name.form!);
  await waitFor(() => expect(onCreate.mock.calls).toEqual([['/elsewhere/workspace-2', '会議']]));
});
