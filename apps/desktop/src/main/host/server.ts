/*
 * Starts the RPC server inside the desktop app and joins the app's own services to it. The saved
 * configuration is first turned into settings, which fall back to this machine alone when sharing
 * is impossible; bootstrapServer then calls back for the platform, the session manager, the
 * handler dependencies and the cleanup. Two variables link these callbacks: `running`, which the
 * configuration handlers read and which is corrected after the start, and `messaging`, which
 * exists only once the handler dependencies are made.
 */
import { readFileSync } from 'node:fs';
import { getServerConfig, setServerConfig } from '@velto/shared/config/server-config';
import type { ServerConfig } from '@velto/shared/config/types';
import { getAppVersion } from '@velto/shared/version';
import { applyPlatformToServer } from '@velto/server-core/bootstrap/apply-platform';
import { bootstrapServer, type BootstrapServerResult } from '@velto/server-core/bootstrap/index';
import { createMessagingHost, type MessagingHost } from '@velto/server-core/bootstrap/messaging-host';
import { stopSessions } from '@velto/server-core/bootstrap/stop-sessions';
import { registerCoreRpcHandlers } from '@velto/server-core/handlers/index';
import { cleanupSessionFileWatchForClient } from '@velto/server-core/handlers/sessions/file-watch';
import { initModelRefreshService } from '@velto/server-core/models/index';
import { createDesktopPlatform } from '@velto/server-core/platform/desktop';
import type { PlatformServices } from '@velto/server-core/platform/types';
import { setSessionRuntimeHooks } from '@velto/server-core/sessions/runtime-hooks';
import { SessionManager } from '@velto/server-core/engines/session-manager';
import { isWindowOrigin } from '@velto/server-core/transport/window-origin';
import { createTriggerHost } from '@velto/server-core/triggers/host';
import { messageOf } from '@velto/shared/utils/message-of';
import { errorReports, type ErrorTags } from '../errors/error-reports.ts';
import { type DesktopServices, registerGuiRpcHandlers } from '../handlers/index.ts';
import { registerServerConfigHandlers } from '../handlers/server-config.ts';
import { ptyManager } from '../services/terminals.ts';
import { agentLog, getLogFilePath, handlerLog, isDebugMode, mainLog, searchLog, sessionLog } from '../logger/index.ts';
import { messagingGatewayLog } from '../logger/messaging-gateway-log.ts';
import type { Shell } from '../shell/types.ts';
import { APP_FOLDER, isPackaged, PROJECT_ROOT } from './paths.ts';
import { decideServerSettings, ownServerSettings, type RunningServer, type ServerSettings } from './server-settings.ts';
import type { WindowClients } from './window-clients.ts';

/**
 * What the rest of the app lends to the server: `shell` for opening things and quitting,
 * `services` for handlers and session hooks, and `clients`, which is told of every client that
 * comes or goes.
 */
interface HostServerParts {
  shell: Shell;
  services: DesktopServices;
  clients: WindowClients;
}

export interface HostServer extends BootstrapServerResult<SessionManager> {
  /** Where this machine's own windows connect. */
  localPort: number;
  messaging: MessagingHost;
  /** Why other machines can't connect, although the user wants them to. */
  sharingProblem?: { message: string; since: number };
}

/**
 * `tlsFiles` holds the paths, `tls` what was read from them. Only the latter reaches the server.
 */
type LoadedSettings = ServerSettings & { tls?: { cert: Buffer; key: Buffer } };

/** Without its certificate the server is not shared at all: in clear, anybody on the way could read the token. */
function loadSettings(config: ServerConfig): LoadedSettings {
  const settings = decideServerSettings(config);
  const { tlsFiles } = settings;
  // Passes on two cases unchanged: server mode is off, or no pair of certificate and key is
  // configured, which the settings then mark with `isInsecureBind`.
  if (!tlsFiles) return settings;
  try {
    return { ...settings, tls: { cert: readFileSync(tlsFiles.cert), key: readFileSync(tlsFiles.key) } };
  } catch (error) {
    return ownServerSettings(messageOf(error));
  }
}

/** Starts the RPC server with everything that a host with windows adds to it. */
export async function startHostServer({ shell, services, clients }: HostServerParts): Promise<HostServer> {
  const config = getServerConfig();
  const { tls, enabled, host, port, token, isInsecureBind, problem } = loadSettings(config);
  // Other machines keep the token, so it must outlive this run.
  if (enabled && !config.token) setServerConfig({ ...config, token });
  // One object for the whole run, changed in place below. The port is so far only the one asked
  // for.
  const running: RunningServer = { enabled, host, token, isInsecureBind, tls: tls !== undefined, port, problem };
  const triggers = createTriggerHost(host);
  // Filled in by createHandlerDeps. The callbacks for session events and for cleanup use it, so
  // they must not run before that one has.
  let messaging!: MessagingHost;
  const server = await bootstrapServer({
    platformFactory: () => createPlatform(shell),
    bundledAssetsRoot: APP_FOLDER,
    serverVersion: getAppVersion(),
    serverId: 'desktop',
    serverToken: token,
    rpcHost: host,
    rpcPort: port,
    tls,
    localListener: true,
    admitsOrigin: isWindowOrigin,
    httpHandler: enabled ? triggers.httpHandler : undefined,
    applyPlatformToSubsystems: (platform) => applyPlatform(platform, services),
    initModelRefreshService,
    // The manager gets the browser panes before the triggers are connected to it, and what
    // `triggers.connect` returns is the manager that the server works with. This happens even when
    // sharing is off; only the HTTP handler of the triggers depends on `enabled`.
    createSessionManager() {
      const manager = new SessionManager();
      manager.setBrowserPaneManager(services.panes);
      return triggers.connect(manager);
    },
    createHandlerDeps(parts) {
      messaging = createMessagingHost(parts, { logger: messagingGatewayLog });
      // Copies the platform so that the handlers log under their own name while everything else
      // keeps the main log.
      const platform = { ...parts.platform, logger: handlerLog };
      return { ...parts, platform, windowManager: services.windows, messagingRegistry: messaging.registry };
    },
    registerAllRpcHandlers: (rpc, deps, context) => {
      registerCoreRpcHandlers(rpc, deps, context);
      registerGuiRpcHandlers(rpc, deps, services);
      // Handed over as a function, since the handlers are registered before the start is complete:
      // a call then sees the port and any problem that were filled in afterwards.
      registerServerConfigHandlers(rpc, () => running);
    },
    setSessionEventSink: (_manager, push) => messaging.setSessionEventSink(push),
    initializeSessionManager: (manager) => manager.beginInitializing(),
    cleanupSessionManager: (manager) => stopSessions(manager, messaging),
    // Whoever quits does not wait for other machines to say goodbye.
    shutdownGraceMs: 0,
    onClientConnected: (client) => clients.connected(client),
    // Runs for each client that is gone. File watches, terminals and the list of windows each hold
    // something under its id, so whatever else comes to be kept per client has to be released here
    // too.
    cleanupClientResources(clientId) {
      cleanupSessionFileWatchForClient(clientId);
      ptyManager.forgetClient(clientId);
      clients.disconnected(clientId);
    },
  });
  // With port 0 the system chooses, so the real number is known only now.
  running.port = server.port;
  const { localPort, sharedListenerError } = server.wsServer;
  // The shared listener failed, for example because its port is taken, but the one for this
  // machine's windows is up, so the start goes on. `running` must then say that nothing is shared:
  // needsRestart compares its `enabled` with the saved one, and with true against false it reports
  // that a restart is needed.
  if (sharedListenerError) {
    const own = { enabled: false, host: server.host, tls: false, isInsecureBind: false };
    Object.assign(running, own, { problem: sharedListenerError.message });
  }
  // The problem comes either from loadSettings or from the failed listener just above; the latter
  // overwrites the former.
  const sharingProblem = running.problem
    ? { message: running.problem, since: server.serverHandlerContext.startedAt }
    : undefined;
  // The spread comes first, so that the fields added here win over any of the same name in the
  // bootstrap result.
  return { ...server, localPort, sharingProblem, messaging };
}

function createPlatform(shell: Shell): PlatformServices {
  return createDesktopPlatform({
    appRootPath: isPackaged ? PROJECT_ROOT : process.cwd(),
    resourcesPath: APP_FOLDER,
    isPackaged,
    appVersion: getAppVersion(),
    logger: mainLog,
    scopedLoggers: { session: sessionLog, agent: agentLog, search: searchLog },
    isDebugMode,
    getLogFilePath,
    captureError: (error) => captureException(error, { errorSource: 'platform' }),
    shell: {
      openExternal: (url) => shell.openExternal(url),
      openPath: async (path) => {
        // The shell reports a failure as its result, not by throwing. It is turned into an
        // exception here, so that whoever awaits the platform's openPath cannot miss it.
        const failure = await shell.openPath(path);
        if (failure) throw new Error(failure);
      },
      showItemInFolder: (path) => void shell.showItem(path),
      quit: () => void shell.quit(),
      systemDarkMode: () => shell.darkMode(),
    },
  });
}

function applyPlatform(platform: PlatformServices, { notifications, power }: DesktopServices): void {
  applyPlatformToServer(platform);
  const { updateBadgeCount } = notifications;
  // Taken off their objects and passed on as bare functions, so none of them may rely on `this`.
  const { onSessionStarted, onSessionStopped } = power;
  setSessionRuntimeHooks({ updateBadgeCount, onSessionStarted, onSessionStopped, captureException });
}

/**
 * The common end for errors from the platform and from the session hooks. The log entry is written
 * first, and the report is not awaited, so callers are never held up by it.
 */
function captureException(error: unknown, tags: ErrorTags): void {
  mainLog.error('Unexpected failure:', tags, error);
  void errorReports.capture(error, tags);
}
