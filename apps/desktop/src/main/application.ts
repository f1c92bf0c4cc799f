import { join } from 'node:path';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { releaseServerLock } from '@velto/server-core/bootstrap/index';
import { getModelRefreshService } from '@velto/server-core/models/index';
import { createBridgeScript } from './host/bridge-script.ts';
import { serveBridgeMessages } from './host/bridge-messages.ts';
import { hydrateLanguage } from './host/language.ts';
import { APP_FOLDER, PAGES_FOLDER } from './host/paths.ts';
import { type HostServer, startHostServer } from './host/server.ts';
import { WindowClients } from './host/window-clients.ts';
import { WindowSession } from './host/window-session.ts';
import { handleDeepLink } from './links/handle-deep-link.ts';
import { mainLog } from './logger/index.ts';
import { type Shell, startPageServer, startShell } from './shell/index.ts';
import { WindowManager } from './windows/window-manager.ts';

const APP_NAME = process.env['VELTO_APP_NAME'] || 'Velto';
const LINK_SCHEME = process.env['VELTO_DEEPLINK_SCHEME'] || 'velto';

const linkOf = (argv: string[]) => argv.find((word) => word.startsWith(`${LINK_SCHEME}://`));

/** Starts the application, or hands over to the instance that runs already. */
export async function startApplication(argv: string[]): Promise<void> {
  hydrateLanguage();
  const shell = await startShell({
    configDir: CONFIG_DIR,
    argv,
    executable: process.env['VELTO_BROWSER'] || 'chromium',
    debugPort: process.env['VELTO_BROWSER_DEBUG_PORT'],
    launcher: { name: APP_NAME, command: [process.execPath, join(APP_FOLDER, 'src', 'main', 'index.ts')] },
    log: (level, message, ...values) => mainLog[level](message, ...values),
  });
  if (!shell) return mainLog.info('Another instance runs already and got the arguments');
  const application = new Application(shell);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void shell.quit());
  await application.start(linkOf(argv));
}

class Application {
  readonly #shell: Shell;
  readonly #clients = new WindowClients();
  #server: HostServer | undefined;
  #windows: WindowManager | undefined;
  #session: WindowSession | undefined;

  constructor(shell: Shell) {
    this.#shell = shell;
    shell.on('second-instance', (argv) => this.#secondInstance(argv));
    shell.on('all-closed', () => {
      if (!process.env['VELTO_HEADLESS'] && process.platform !== 'darwin') void shell.quit();
    });
    shell.on('before-quit', () => this.#beforeQuit());
  }

  async start(link: string | undefined): Promise<void> {
    const shell = this.#shell;
    shell.registerScheme(LINK_SCHEME).catch((error) => mainLog.warn('Links could not be registered:', error));
    const pages = await startPageServer({ folder: PAGES_FOLDER, portFile: join(CONFIG_DIR, 'browser', 'port') });
    const devPageUrl = process.env['RENDERER_DEV_SERVER_URL'] || undefined;
    const windows: WindowManager = new WindowManager({
      shell,
      appName: APP_NAME,
      pageUrl: `${pages.origin}/index.html`,
      devPageUrl,
      workspaceName: (id) => getWorkspaceByNameOrId(id)?.name,
      bridge: createBridgeScript(
        () => new URL(devPageUrl ?? pages.origin).origin,
        () => ({ port: this.#server!.localPort, token: this.#server!.token }),
        (pageId) => windows.getWorkspaceForWindow(pageId),
      ),
      serveBridge: (page) => {
        page.on('navigated', () => this.#session?.scheduleSave());
        serveBridgeMessages(page, {
          shell,
          openDeepLink: (url, source) => windows.openExternalFromRenderer(url, 'bridge', source),
        });
      },
    });
    this.#windows = windows;
    this.#server = await startHostServer({ shell, windowManager: windows, clients: this.#clients });
    windows.setRpcEventSink(this.#push, this.#clients.resolve);
    this.#session = new WindowSession(shell, windows);
    await this.#session.restore();
    if (link) this.#openLink(link);
  }

  readonly #push = (...args: Parameters<HostServer['wsServer']['push']>): void => this.#server?.wsServer.push(...args);

  #openLink(link: string): void {
    mainLog.info('Opening', link);
    handleDeepLink(link, this.#windows!, this.#push, this.#clients.resolve).catch((error) =>
      mainLog.error('A link could not be opened:', link, error),
    );
  }

  #secondInstance(argv: string[]): void {
    if (!this.#session) return;
    const link = linkOf(argv);
    if (link) this.#openLink(link);
    else this.#windows?.getAllWindows()[0]?.window.focus();
  }

  async #beforeQuit(): Promise<void> {
    this.#windows?.setAppQuitting(true);
    this.#session?.saveBeforeQuit();
    const server = this.#server;
    if (!server) return;
    await server.sessionManager
      .flushAllSessions()
      .catch((error: unknown) => mainLog.error('Sessions could not be written at quit:', error));
    server.sessionManager.cleanup();
    server.oauthFlowStore.dispose();
    getModelRefreshService().stopAll();
    releaseServerLock();
  }
}
