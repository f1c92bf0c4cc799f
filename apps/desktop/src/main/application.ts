/*
 * Builds the main process's services around a started shell, connects them with each other, and
 * takes them down again at the end. The constructor makes what needs no server and listens to the
 * shell; `start` then creates the windows' manager, the relay and the host server, and restores
 * the windows last, because their pages need both. Parts made early get callbacks that look up
 * `#server` or `#session` at the moment of the call. Events for the pages go through `#push`, and
 * links from a launch, a second launch or a browser pane all end in `#openLink`.
 */
import { askForGuest } from './browser-panes/guests/ask-for-guest.ts';
import { GuestRights } from './browser-panes/guests/guest-rights.ts';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { tidyAfterStart } from '@velto/server-core/handlers/sessions/unused';
import { checkVCRedistInstalled } from '@velto/server-core/handlers/system/vc-redist';
import { BrowserPaneManager } from './browser-pane-manager.ts';
import { dispatchCapability } from './browser-panes/remote-requests.ts';
import { adviseRestartAfterExceptions, adviseRestartAfterUpdate } from './errors/restart-advice.ts';
import { createBridgeScript } from './host/bridge-script.ts';
import { serveBridgeMessages } from './host/bridge-messages.ts';
import { serveOAuthCallbacks } from './host/callback-servers.ts';
import { APP_NAME, DEEPLINK_SCHEME, deepLinkOf } from './host/identity.ts';
import { hydrateLanguage } from './host/language.ts';
import { readNamedServer, trustAtFirst } from './host/remote/named-server.ts';
import { type SocketRelay, startSocketRelay } from './host/remote/socket-relay.ts';
import { type HostServer, startHostServer } from './host/server.ts';
import { WindowClients } from './host/window-clients.ts';
import { WindowSession } from './host/window-session.ts';
import { handleDeepLink } from './links/handle-deep-link.ts';
import { mainLog } from './logger/index.ts';
import { confirmStart } from './release/index.ts';
import { createUpdateService } from './release/update-host.ts';
import { applyConfiguredProxySettings } from './services/network-proxy.ts';
import { NotificationService } from './services/notifications.ts';
import { PowerManager } from './services/power-manager.ts';
import { ptyManager } from './services/terminals.ts';
import type { UpdateService } from './services/updates.ts';
import type { Shell } from './shell/index.ts';
import { registerThumbnailHandler } from './thumbnails/thumbnail-protocol.ts';
import { Transcriber } from './voice/transcriber.ts';
import { WindowManager } from './windows/window-manager.ts';
import { writingPause } from './windows/writing-pause.ts';

/** Loading the agents holds up this process, and a window that is still starting would wait for its answers. */
const PRELOAD_DELAY_MS = 2500;

/** Each window reads these two as it loads. */
function warnOfMissingLibraries(): void {
  const { installed, downloadUrl } = checkVCRedistInstalled();
  if (!installed) Object.assign(process.env, { VELTO_VCREDIST_MISSING: '1', VELTO_VCREDIST_URL: downloadUrl });
}

/** Everything between a started shell and the end of the process. */
export class Application {
  readonly #shell: Shell;
  readonly #pageOrigin: string;
  readonly #clients = new WindowClients();
  readonly #power: PowerManager;
  readonly #updates: UpdateService;
  readonly #adviseAfterUpdate: () => Promise<void>;
  readonly #transcriber = new Transcriber();
  /**
   * These four stay undefined until `start` reaches them. The shell's events can come earlier, so
   * their handlers use `?.` or check first.
   */
  #server: HostServer | undefined;
  #relay: SocketRelay | undefined;
  #windows: WindowManager | undefined;
  #session: WindowSession | undefined;

  constructor(shell: Shell, pageOrigin: string) {
    this.#shell = shell;
    this.#pageOrigin = pageOrigin;
    this.#power = new PowerManager(shell);
    // Fields are set before the constructor's body runs, so `#push` and `#relaunch` can be handed
    // over here although they stand further down.
    this.#updates = createUpdateService(shell, this.#push);
    const advising = { messageBox: shell.messageBox.bind(shell), relaunch: this.#relaunch };
    // The server is looked up when the flush is wanted; if there is none yet, there is nothing to
    // flush.
    adviseRestartAfterExceptions(advising, async () => this.#server?.sessionManager.flushAllSessions());
    this.#adviseAfterUpdate = adviseRestartAfterUpdate(advising);
    shell.on('second-instance', (argv) => this.#secondInstance(argv));
    // On macOS too: there is no icon in the Dock that would tell of a program without windows, or end it.
    shell.on('all-closed', () => {
      // With VELTO_HEADLESS set, the process goes on serving without a window.
      if (!process.env['VELTO_HEADLESS']) void shell.quit();
    });
    shell.on('before-quit', () => this.#beforeQuit());
  }

  async start(link: string | undefined): Promise<void> {
    const shell = this.#shell;
    hydrateLanguage();
    const named = readNamedServer(process.env);
    // Must come before the first window is restored, since the variables reach a page through its
    // boot record.
    warnOfMissingLibraries();
    registerThumbnailHandler(shell);
    // Not awaited: a failed registration is logged and the start goes on.
    shell.registerScheme(DEEPLINK_SCHEME).catch((error) => mainLog.warn('Links could not be registered:', error));
    const devPageUrl = process.env['RENDERER_DEV_SERVER_URL'] || undefined;
    const panes = this.#createPanes();
    // The callbacks below refer to `windows` itself, hence the written type, which TypeScript
    // can't infer from such a circle. They may run only after the constructor has returned, as the
    // constant has no value before.
    const windows: WindowManager = new WindowManager({
      shell,
      appName: APP_NAME,
      pageUrl: `${this.#pageOrigin}/index.html`,
      devPageUrl,
      // What the named server calls its workspaces, only its windows know.
      findWorkspace: named ? (id) => ({ id, name: '' }) : getWorkspaceByNameOrId,
      bridge: createBridgeScript(
        () => {
          // Read anew for each script, so the port and token are current. The server must be
          // running by then, which is why no window is restored before `startHostServer` has
          // finished.
          const { localPort: port, token, sharingProblem } = this.#server!;
          return { port, token, sharingProblem, relayUrl: this.#relay?.url, namedServer: named ?? null };
        },
        (pageId) => ({
          workspaceId: windows.getWorkspaceForWindow(pageId),
          url: windows.getWindowByWebContentsId(pageId)!.url(),
        }),
      ),
      serveBridge: (page) => {
        // The session is made after this callback is defined, so it is looked up at each
        // navigation.
        page.on('navigated', () => this.#session?.scheduleSave());
        page.on('ready', confirmStart);
        serveOAuthCallbacks(page);
        serveBridgeMessages(page, {
          shell,
          relaunch: this.#relaunch,
          openDeepLink: (url, source) => windows.openExternalFromRenderer(url, 'bridge', source),
          invokeBrowser: (request) => {
            const workspaceId = windows.getWorkspaceForWindow(page.id) ?? '';
            // Windows of a named server use that server's own workspace ids, so the window's id is
            // passed on as the remote one. Otherwise the workspace's configuration tells which
            // remote server it has, if it has one.
            const server = named
              ? { url: named.url, remoteWorkspaceId: workspaceId }
              : getWorkspaceByNameOrId(workspaceId)?.remoteServer;
            return dispatchCapability(panes, request, server);
          },
          closeWorkspace: (workspaceId) => this.#closeWorkspace(workspaceId),
          // A function, because the window may show another workspace by the time a transfer is
          // asked for.
          transferSource: () => ({
            sessionManager: this.#server?.sessionManager,
            sourceWorkspaceId: windows.getWorkspaceForWindow(page.id),
          }),
        });
      },
    });
    this.#windows = windows;
    const notifications = new NotificationService(shell, windows);
    const services = {
      windows,
      notifications,
      power: this.#power,
      updates: this.#updates,
      transcriber: this.#transcriber,
      panes,
      windowClients: this.#clients.all,
      shell,
    };
    // Awaited so that the proxy settings are applied before the relay and the server start. A
    // failure is logged and doesn't stop the start.
    await applyConfiguredProxySettings(shell).catch((error) => mainLog.error('The proxy cannot be used:', error));
    // Runs alongside the rest of the start; nothing below waits for its result.
    if (named) void trustAtFirst(named);
    // Has to precede the windows, whose boot record carries the relay's address.
    this.#relay = await startSocketRelay();
    this.#server = await startHostServer({ shell, services, clients: this.#clients });
    // Both sinks are set before the windows are restored, so what these two services send from
    // then on finds the server.
    windows.setRpcEventSink(this.#push, this.#clients.resolve);
    notifications.setEventSink(this.#push, this.#clients.resolve);
    this.#session = new WindowSession(shell, windows, named);
    // The windows come back before the sessions are ready; messaging, tidying and the link from
    // the launch wait for `waitForInit`.
    await this.#session.restore();
    await this.#server.sessionManager.waitForInit();
    this.#server.messaging.start();
    const { messaging, host } = this.#server;
    tidyAfterStart({ ...this.#server, windowManager: windows, messagingRegistry: messaging.registry }, host);
    if (link) this.#openLink(link);
    this.#updates.start();
    setTimeout(
      () => void this.#server?.sessionManager.engine.agents.preload().catch(mainLog.error),
      PRELOAD_DELAY_MS,
    ).unref();
  }

  /**
   * Before there is a server, an event is dropped, not queued.
   */
  readonly #push = (...args: Parameters<HostServer['wsServer']['push']>): void => this.#server?.wsServer.push(...args);

  /**
   * Once there are windows, `mayQuit` can refuse, and the program then keeps running. Before that,
   * nobody is asked.
   */
  readonly #relaunch = async (): Promise<void> => {
    if (!this.#windows || (await this.#windows.mayQuit())) await this.#shell.relaunch();
  };

  async #closeWorkspace(workspaceId: string): Promise<void> {
    const { messaging, sessionManager } = this.#server!;
    const { lifecycle } = sessionManager.engine;
    // Sent before the two removals, so clients hear of the change without waiting for them. The
    // removals run side by side, and if one fails, the caller gets that error while the other
    // still runs on.
    this.#push(RPC_CHANNELS.workspaces.CHANGED, { to: 'all' });
    await Promise.all([messaging.registry.removeWorkspace(workspaceId), lifecycle.closeWorkspace(workspaceId)]);
  }

  #createPanes(): BrowserPaneManager {
    return new BrowserPaneManager({
      shell: this.#shell,
      guests: new GuestRights(askForGuest(this.#shell)),
      pageOrigin: this.#pageOrigin,
      openRoute: (route, workspaceId) => {
        this.#openLink(`velto://${workspaceId ? `workspace/${workspaceId}/` : ''}${route}`);
      },
      openLink: (link) => this.#openLink(link),
      report: (error) => mainLog.error('[browser-pane]', error),
    });
  }

  #openLink(link: string): void {
    mainLog.info('Opening', link);
    // Needs `#windows`, so callers must come after `start` has set it. The caller isn't told of a
    // failure, which goes to the log.
    handleDeepLink(link, this.#windows!, this.#push, this.#clients.resolve).catch((error) =>
      mainLog.error('A link could not be opened:', link, error),
    );
  }

  async #secondInstance(argv: string[]): Promise<void> {
    // The session is set late in `start`; until then a second launch does nothing.
    if (!this.#session) return;
    const link = deepLinkOf(argv);
    if (link) {
      // What it asks would swallow the rest of a sentence.
      await writingPause(this.#shell.focused());
      // A launch with a link ends here: no window is focused by this method and no restart is
      // advised.
      return this.#openLink(link);
    }
    // Without a link, the second launch brings the first window forward, or has the session reopen
    // one if none is left.
    const [first] = this.#windows?.getAllWindows() ?? [];
    if (first) first.window.focus();
    else this.#session.reopen().catch((error) => mainLog.error('No window could be opened:', error));
    await this.#adviseAfterUpdate();
  }

  /**
   * The order matters: the windows' state is saved while they are still open, then they are
   * closed, and only then do the relay and the server stop. The optional calls cover a quit that
   * comes before `start` has made these parts.
   */
  async #beforeQuit(): Promise<void> {
    ptyManager.killAll();
    // Set before the closing begins, so the manager already knows of the quit when its windows go.
    this.#windows?.setAppQuitting(true);
    this.#session?.saveBeforeQuit();
    this.#updates.dispose();
    this.#transcriber.dispose();
    // What they still have to save needs the servers.
    await this.#windows?.closeAllForQuit();
    this.#relay?.close();
    await this.#server?.stop();
    this.#power.dispose();
  }
}
