import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ChromiumShell, type ChromiumShellOptions } from './chromium/chromium-shell.ts';
import { takeInstanceLock } from './instance-lock.ts';
import { START_PAGE, startPageServer } from './page-server.ts';
import type { OpenPageOptions, Shell } from './types.ts';

export type * from './types.ts';

type Decided = 'lock' | 'folder' | 'startUrl' | 'nextRequest' | 'visible' | 'exit';

export interface StartShellOptions extends Omit<ChromiumShellOptions, Decided> {
  /** The built pages. */
  pagesFolder: string;
  /** The application's own folder; one instance runs for each. */
  configDir: string;
  /** Handed to the instance that runs already. */
  argv: string[];
  /** Where the first window will stand; the browser starts at once, while the application gets ready. */
  firstWindow?: () => OpenPageOptions['bounds'] | undefined;
}

export interface StartedShell {
  shell: Shell;
  /** Where the windows load the built pages from. */
  pageOrigin: string;
}

/** Null when another instance runs already; it was given our arguments. */
export async function startShell({
  configDir,
  argv,
  pagesFolder,
  firstWindow,
  ...options
}: StartShellOptions): Promise<StartedShell | null> {
  let shell: ChromiumShell | null = null;
  const lock = await takeInstanceLock(configDir, argv, (others) => shell?.secondInstance(others));
  if (!lock) return null;
  const folder = join(configDir, 'browser');
  // Whoever waits for this file must not read the port of the last run.
  const forgetPort = () => rmSync(join(folder, 'app', 'DevToolsActivePort'), { force: true });
  forgetPort();
  const { origin, nextRequest } = await startPageServer({ folder: pagesFolder, portFile: join(folder, 'port') });
  const visible = hasDisplay();
  if (!visible) console.log('No display found: the windows run in an invisible browser.');
  const endProcess = () => {
    forgetPort();
    process.exit();
  };
  shell = new ChromiumShell({
    ...options,
    lock,
    visible,
    folder,
    startUrl: `${origin}/${START_PAGE}`,
    nextRequest,
    exit: endProcess,
  });
  if (firstWindow) {
    shell.prepare(firstWindow());
    // The caller goes on to load the application, and until that is done this thread could start no browser.
    await nextTurn();
  }
  return { shell, pageOrigin: origin };
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);
}
