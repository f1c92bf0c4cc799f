/*
 * Renders the notes with a faked desktop API, and checks which files are asked about, how often,
 * and what is left when a file goes.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { AttachmentNotes } from './AttachmentNotes.tsx';

afterEach(cleanup);

const file = (name: string, text: string): FileAttachment => ({
  type: 'text',
  path: `/home/me/${name}`,
  name,
  mimeType: 'application/octet-stream',
  size: text.length,
  text,
  base64: btoa(text),
});

it('says once what the model will not read, also of a file that came back with its draft', async () => {
  const checkAttachment = vi.fn<(asked: FileAttachment) => Promise<string>>(async ({ name }) => `Not ${name}`);
  vi.stubGlobal('desktopAPI', { checkAttachment });
  // Text without a NUL needs no question; the NUL in the second file makes it the only one asked
  // about.
  const attachments = [file('notes.txt', 'Herons'), file('backup.zip', 'PK\0')];
  const { rerender } = render(<AttachmentNotes attachments={attachments} />);
  await screen.findByText('Not backup.zip');
  // New objects with the same paths must not be asked about again.
  rerender(<AttachmentNotes attachments={attachments.map((one) => ({ ...one, thumbnailBase64: 'x' }))} />);
  expect(checkAttachment).toHaveBeenCalledOnce();
  rerender(<AttachmentNotes attachments={[attachments[0]!]} />);
  expect(screen.getByRole('status').textContent).toBe('');
});
