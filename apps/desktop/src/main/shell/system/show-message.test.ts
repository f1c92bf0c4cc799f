/*
 * Runs `showMessage` as if on Windows, with a fake "powershell" that writes down its arguments in
 * place of a real box.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { showMessage } from './show-message.ts';

it('shows the whole text on a Windows without "msg", whatever quotes stand in it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velto-box-'));
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  // With this folder as the whole PATH, "msg" can't be started, so `run` answers a null code and
  // the loop goes on to "powershell".
  vi.stubEnv('PATH', folder);
  writeFileSync(join(folder, 'powershell'), `#!/bin/sh\necho "$*" > "${folder}/shown"\n`, { mode: 0o755 });
  await showMessage({ message: `Can't write "D:\\Velto’s"`, buttons: ['OK'], cancelId: 0 });
  expect(readFileSync(join(folder, 'shown'), 'utf8')).toContain(`Show('Can''t write "D:\\Velto’’s"', 'Velto')`);
});
