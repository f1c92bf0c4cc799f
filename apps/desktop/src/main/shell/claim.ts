// The first door of this folder, apart from `index.ts`: a start passes it before anything else is loaded.
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { browserFlags } from './chromium/browser-flags.ts';
import type { EarlyBrowser } from './chromium/browser-process.ts';
import { preparePreferences } from './chromium/profile-preferences.ts';
import { StartScript } from './chromium/start-script.ts';
import { folderWithLinks } from './folder-with-links.ts';
import { type InstanceLock, type OnSecondInstance, takeInstanceLock } from './instance-lock.ts';
import { MAIN_PAGE, type PageServer, START_PAGE, startPageServer } from './page-server.ts';
import type { ProxyRules } from './types.ts';

export interface BrowserSettings {
  executable: string;
  debugPort?: string;
  /** Holds until `setProxy`, which comes too late for the first browser. */
  proxy?: ProxyRules | null;
}

interface ClaimOptions {
  /** The application's own folder; one instance runs for each. */
  configDir: string;
  /** The built pages. */
  pagesFolder: string;
  /** Handed to the instance that runs already. */
  argv: string[];
  browser: BrowserSettings;
  firstWindow: EarlyBrowser['firstWindow'];
  /** The address that the first window probably shows, from that of the main page. */
  firstPage: (page: string) => string;
}

/** What makes this process the application: its lock, its pages' address, and a browser on its way. */
export interface Claim extends BrowserSettings {
  lock: InstanceLock;
  /** Holds the browser's profiles. */
  folder: string;
  /** Where the windows load the built pages from. */
  pageOrigin: string;
  startUrl: string;
  servedAt: PageServer['servedAt'];
  visible: boolean;
  earlyBrowser: EarlyBrowser;
  nextRequest: PageServer['nextRequest'];
  onSecondInstance(listener: OnSecondInstance): void;
  /** Whoever waits for the file with the debugging port must not read that of an earlier run. */
  forgetDebugPort(): void;
  /** For a start that goes no further: the next one can make the same claim. */
  letGo(): void;
}

/** Null when another instance runs already; it was given our arguments. */
export async function claimShell(options: ClaimOptions): Promise<Claim | null> {
  const { configDir, pagesFolder, argv, browser, firstWindow, firstPage } = options;
  let tellSecondInstance: OnSecondInstance | undefined;
  const place = folderWithLinks(configDir);
  const lock = await takeInstanceLock(place, argv, (others) => tellSecondInstance?.(others) ?? true);
  if (!lock) return null;
  const folder = join(place, 'browser');
  const profileDir = join(folder, 'app');
  const forgetDebugPort = () => rmSync(join(profileDir, 'DevToolsActivePort'), { force: true });
  forgetDebugPort();
  const { origin, servedAt, nextRequest, close } = await startPageServer({
    folder: pagesFolder,
    portFile: join(folder, 'port'),
  });
  const startUrl = `${origin}/${START_PAGE}`;
  const visible = hasDisplay();

  preparePreferences(profileDir);
  const url = firstPage(`${origin}/${MAIN_PAGE}`);
  const asRoot = process.getuid?.() === 0;
  const flags = browserFlags({
    ...browser,
    profile: 'app',
    profileDir,
    startUrl: url,
    servedAt,
    visible,
    asRoot,
    firstWindow,
  });
  const script = new StartScript(browser.executable, join(folder, 'start-script.json'));
  const running = script.start(flags);
  const earlyBrowser = {
    firstWindow,
    url,
    started: nextRequest(url),
    process: running,
    hasStarted: () => script.hasStarted(running.pid, flags),
  };
  return {
    ...browser,
    lock,
    folder,
    pageOrigin: origin,
    startUrl,
    servedAt,
    visible,
    earlyBrowser,
    nextRequest,
    onSecondInstance: (listener) => (tellSecondInstance = listener),
    forgetDebugPort,
    letGo() {
      running.kill();
      close();
      lock.release();
    },
  };
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY']);
}
