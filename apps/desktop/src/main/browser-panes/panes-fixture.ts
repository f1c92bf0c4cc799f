/*
 * Runs a page server, an invisible browser and a pane manager over one temporary folder, and
 * returns the manager with plain arrays for a test to read. Routes, links and questions are filled
 * by the panes; answers go the other way and must be pushed before the question comes. The caller
 * has to call close, or the browser and the folder stay behind.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BrowserPaneManager } from '../browser-pane-manager.ts';
import { ChromiumShell } from '../shell/chromium/chromium-shell.ts';
import { GuestRights } from './guests/guest-rights.ts';
import { startPageServer } from '../shell/page-server.ts';

/** Panes in a real browser without a display, and nothing else of the application. */
export async function startPanes() {
  const folder = mkdtempSync(join(tmpdir(), 'velto-panes-'));
  mkdirSync(join(folder, 'pages'));
  const downloadDir = join(folder, 'downloads');
  const server = await startPageServer({ folder: join(folder, 'pages'), portFile: join(folder, 'port') });
  const shell = new ChromiumShell({
    executable: process.env['VELTO_BROWSER'] || 'chromium',
    folder,
    startUrl: `${server.origin}/start.html`,
    servedAt: server.servedAt,
    nextRequest: server.nextRequest,
    visible: false,
    downloadDir,
    launcher: { name: 'Velto', command: ['velto'], folder, env: {} },
    lock: { release() {} },
    log: (_level, ...values) => console.error(...values),
    exit() {},
  });
  const links: string[] = [];
  const routes: string[] = [];
  /** Put to the user for a remote server: the host that it wants to open, or none when it begins. */
  const questions: (string | undefined)[] = [];
  const answers: boolean[] = [];
  const manager = new BrowserPaneManager({
    shell,
    guests: new GuestRights(async (_server, host) => {
      questions.push(host);
      // Answers are used up in the order in which they were pushed. With none left it is a no, so
      // an unexpected question is refused instead of left waiting.
      return answers.shift() ?? false;
    }),
    pageOrigin: server.origin,
    openRoute: (route) => void routes.push(route),
    openLink: (link) => void links.push(link),
    report: console.error,
  });
  async function close() {
    // The browser works in the folder, so it quits before the folder is removed.
    await shell.quit();
    server.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  return { manager, downloadDir, links, routes, questions, answers, close };
}
