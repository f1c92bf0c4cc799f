/*
 * Sends the same picture path from two clients and expects only the window of this machine to get
 * it through, since the path lies outside the allowed folders.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Colleague } from '@velto/shared/colleagues/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { stubFolder } from '@velto/test-kit/stub-folders';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startHandlers } from '../handlers-fixture.ts';

const C = RPC_CHANNELS.colleagues;

it('takes a picture from any drive, but only for a window of this machine', async () => {
  freshConfigFolder();
  const drive = mkdtempSync(join(tmpdir(), 'drive-'));
  const picture = join(drive, 'ada.png');
  writeFileSync(picture, 'a picture');
  // Any client may name a temporary file, and this one stands for a file elsewhere.
  stubFolder('temporary', homedir());
  const app = await startHandlers();
  // The handlers are closed first, so that they are down before the folder with the picture is
  // removed.
  onTestFinished(async () => {
    await app.close();
    vi.unstubAllEnvs();
    rmSync(drive, { recursive: true });
  });
  const { workspaceId } = app.engine;
  const { id } = await app.call<Colleague>(C.CREATE, workspaceId, { name: 'Ada', role: '' });
  // A connection made without options doesn't count as an own window, so its path is checked. The
  // same request through app.call does count as one and skips the check.
  const elsewhere = app.connect();
  await expect(elsewhere.invoke(C.SET_AVATAR, workspaceId, id, picture)).rejects.toThrow('outside allowed directories');
  expect(await app.call(C.SET_AVATAR, workspaceId, id, picture)).toMatchObject({
    icon: expect.stringMatching(/avatar\.png$/),
  });
});
