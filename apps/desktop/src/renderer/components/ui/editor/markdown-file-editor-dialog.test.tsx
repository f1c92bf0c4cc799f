/*
 * Plays the dialog through as a user would, against a stubbed `desktopAPI` and with the confirm
 * host beside it: reading, retrying, conflicts, discarding and kept edits. The table at the end
 * checks the splitting of front matter without rendering anything.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { ConfirmDialogHost } from '../confirm-dialog.tsx';
import { joinFrontmatter, splitFrontmatter } from './frontmatter.ts';
import { MarkdownFileEditorDialog } from './markdown-file-editor-dialog.tsx';

const PATIENT = { timeout: 10_000 };
beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

/**
 * The path is no Markdown path, so the dialog shows a plain textarea that `fireEvent.change` can
 * fill. `readFile` runs again on a retry and before a save, so a test can change its answer in
 * between.
 */
function open(readFile: () => Promise<string>) {
  const writeFile = vi.fn(async () => undefined);
  const onClose = vi.fn();
  vi.stubGlobal('desktopAPI', { readFile, writeFile });
  render(
    <>
      <MarkdownFileEditorDialog open filePath="/a.json" title="File" onClose={onClose} />
      <ConfirmDialogHost />
    </>,
  );
  return { writeFile, onClose };
}

const type = async (value: string) =>
  fireEvent.change(await screen.findByRole('textbox', {}, PATIENT), { target: { value } });
const press = async (text: string) => fireEvent.click(await screen.findByText(text, {}, PATIENT));

it('offers no editor for a file that it could not read, and an empty one for a new file', async () => {
  // Read by the closure at each call, so Retry meets the second failure. ENOENT counts as an empty
  // file, hence the empty third argument of `writeFile`.
  let problem = 'EACCES: permission denied';
  const { writeFile } = open(() => Promise.reject(new Error(problem)));
  await screen.findByRole('alert', {}, PATIENT);
  expect(screen.queryByRole('textbox')).toBeNull();
  problem = 'ENOENT: no such file';
  await press('Retry');
  await type('new');
  await press('Save');
  await waitFor(() => expect(writeFile).toHaveBeenCalledWith('/a.json', 'new', ''), PATIENT);
});

it('asks before it writes over what another has changed, and keeps the line ends', async () => {
  let onDisk = 'a\r\n';
  const { writeFile } = open(async () => onDisk);
  await type('mine\n');
  onDisk = 'theirs';
  await press('Save');
  await screen.findByText('The file has changed', {}, PATIENT);
  expect(writeFile).not.toHaveBeenCalled();
  await press('Overwrite');
  // The text takes `\r\n` from the first reading, while the third argument is what the second
  // reading found.
  await waitFor(() => expect(writeFile).toHaveBeenCalledWith('/a.json', 'mine\r\n', 'theirs'), PATIENT);
});

it('asks before it drops edits', async () => {
  const { onClose } = open(async () => 'a');
  await type('b');
  await press('Cancel');
  expect(onClose).not.toHaveBeenCalled();
  await press('Discard');
  await waitFor(() => expect(onClose).toHaveBeenCalled(), PATIENT);
});

it('keeps edits when its page goes, until they are dropped', async () => {
  open(async () => 'a');
  await type('b');
  // Unmounts without going through the dialog's close, so the kept edit survives and wins over the
  // 'a' on disk.
  cleanup();
  open(async () => 'a');
  expect(await screen.findByDisplayValue('b', {}, PATIENT)).toBeTruthy();
  await press('Cancel');
  await press('Discard');
  await waitFor(() => expect(screen.queryByText('Discard')).toBeNull(), PATIENT);
  cleanup();
  open(async () => 'a');
  expect(await screen.findByDisplayValue('a', {}, PATIENT)).toBeTruthy();
});

// The last two rows have no front matter: one lacks a line between the fences, the other does not
// begin with a fence.
it.each([
  ['---\na: 1\n---\nbody', '---\na: 1\n---\n'],
  ['---\r\na: 1\r\n---\r\nbody', '---\r\na: 1\r\n---\r\n'],
  ['---\n\n---\n', '---\n\n---\n'],
  ['\uFEFF---\na: 1\n---\nbody', '\uFEFF---\na: 1\n---\n'],
  ['--- \na: 1\n--- \nbody', '--- \na: 1\n--- \n'],
  ['---\n---\nbody', ''],
  ['\n---\na: 1\n---\n', ''],
])('finds the front matter of %j', (text, front) => {
  expect(splitFrontmatter(text)[0]).toBe(front);
  expect(joinFrontmatter(...splitFrontmatter(text))).toBe(text);
});
