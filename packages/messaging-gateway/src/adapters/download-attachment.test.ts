/*
 * Checks that a sender's file name and file size can't get past the limits on saved attachments,
 * and which endpoint overrides are accepted.
 */
import { readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname } from 'node:path';
import { expect, it } from 'vitest';
import { parseEndpoints } from '../endpoints.ts';
import { AttachmentTooLargeError, downloadAttachment, saveAttachment } from './download-attachment.ts';

it('lets a sender choose nothing of the path but a plain ending', async () => {
  // A data address lets fetch answer without a network.
  const { localPath } = await downloadAttachment('data:,hello', '../../etc/cron.d/job.txt');
  expect([dirname(localPath), readFileSync(localPath, 'utf8')]).toEqual([tmpdir(), 'hello']);
  expect(localPath).toMatch(/-[\da-f]{24}\.txt$/);
  rmSync(localPath);
});

it('stops reading a file that never ends', async () => {
  // Five chunks make exactly 20 MiB, which still passes; the sixth goes over and ends the loop.
  function* endless() {
    for (;;) yield Buffer.alloc(4 * 1024 * 1024);
  }
  await expect(saveAttachment(endless(), 'a.bin')).rejects.toThrow(AttachmentTooLargeError);
});

it('takes other addresses for the platforms on this machine only', () => {
  // The slack host merely begins like the loopback address and the lark value is no string, so
  // only telegram remains, without its closing slash.
  const given = { telegram: 'http://127.0.0.1:4000/', slack: 'https://127.0.0.1.example.com', lark: 4 };
  expect(parseEndpoints(JSON.stringify(given))).toEqual({ telegram: 'http://127.0.0.1:4000' });
  expect(parseEndpoints('{')).toEqual({});
});
