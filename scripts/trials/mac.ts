import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { seedConnection } from '@velto/test-kit/server-process';
import { isProcessAlive } from '@velto/shared/utils/process-alive';
import { Desktop } from '../../apps/desktop/e2e/support/desktop.ts';
import { said } from '../../apps/desktop/e2e/support/window.ts';
import { canInstall, install } from '../lib/apt.mjs';

const AS_MAC = `--import=${pathToFileURL(join(import.meta.dirname, '../lib/mac/platform.mjs')).href}`;
const TERMINAL = join(import.meta.dirname, '../lib/mac/terminal.ts');
const ANSWER = 'On a Mac, as it were.';
const END_MS = 30_000;

/**
 * What a user of macOS does in the terminal, played on Linux: zsh as the login shell, and the platform's name set. It
 * tries our own decisions, none of the system's programs.
 */
export default async function run(): Promise<string[]> {
  if (!existsSync('/usr/bin/zsh') && canInstall()) install('zsh');
  // The way to the folder for temporary files leads through a link there.
  const place = mkdtempSync(join(tmpdir(), 'velto-mac-'));
  mkdirSync(join(place, 'private'));
  symlinkSync('private', join(place, 'tmp'));
  process.env.TMPDIR = join(place, 'tmp');
  const env: Record<string, string> = { SHELL: '/usr/bin/zsh', TERM: 'xterm', MAC_OPTIONS: AS_MAC };
  const desktop: Desktop = new Desktop({
    command: [process.execPath, TERMINAL],
    env,
    // Its agent is a program of ours. Of the other one only the build for Linux is here.
    protocol: 'openai',
    connected: false,
    async prepare(home) {
      writeFileSync(join(home.path, '.zshrc'), "PROMPT='ready> '\n");
      env.VELTO_BROWSER = join(home.path, 'browser');
      // The application counts on a display there.
      const script = `#!/bin/sh\nexec '${process.env.VELTO_BROWSER}' --headless=new "$@"\n`;
      writeFileSync(env.VELTO_BROWSER, script, { mode: 0o755 });
      // Each system has its own key for what is stored.
      await seedConnection({ ...home, env: { ...home.env, NODE_OPTIONS: AS_MAC } }, desktop.model.url, 'openai');
    },
  });
  try {
    await desktop.start();
    await desktop.chat('Are you there?', ANSWER);
    void desktop.app.quit();
    await ended('Ctrl+C', desktop);
    await desktop.restart();
    await said(desktop.page, ANSWER).waitFor();
    await desktop.page.evaluate('desktopAPI.closeWindow()');
    await ended('The last window', desktop);
    await desktop.restart();
    await said(desktop.page, ANSWER).waitFor();
    return ['start, Ctrl+C, start, last window, start: the chat is there each time'];
  } catch (error) {
    console.error(desktop.app?.output());
    throw error;
  } finally {
    await desktop.dispose();
    rmSync(place, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

async function ended(what: string, { app, home }: Desktop): Promise<void> {
  const end = Date.now() + END_MS;
  while (isProcessAlive(app.pid) && Date.now() < end) await wait(100);
  assert(!isProcessAlive(app.pid), `${what} didn't end the application`);
  assert(!existsSync(join(home.configDir, '.server.lock')), `${what} ended the application before it had saved`);
}
