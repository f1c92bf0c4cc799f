/*
 * Brings up a server from the parts a host supplies, and builds the function that takes it down
 * again. Settings are checked first, then the lock is taken, and only its holder touches agents
 * and configuration. After that the managers are created, the handlers registered, the socket
 * opened and the sessions initialized. The stop function runs through its own fixed order and
 * gives the lock back at the end. `Manager` stays generic because this code passes the session
 * manager only to the host's callbacks, apart from one optional method.
 */
import type { RequestListener } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { flushDrafts } from '@velto/shared/config/drafts';
import { fileWorkFinished } from '@velto/shared/utils/disk/unfinished-work';
import { OAuthFlowStore } from '@velto/shared/auth/oauth-flow-store';
import { setBundledAssetsRoot } from '@velto/shared/utils/paths';
import type { HandlerDeps, ServerHandlerContext } from '../handlers/deps.ts';
import { cancelDeviceCodeSignIn } from '../handlers/llm-connections/device-code-sign-in.ts';
import { findGitBash } from '../handlers/system/git-bash.ts';
import { createHeadlessPlatform } from '../platform/headless.ts';
import type { PlatformServices } from '../platform/types.ts';
import type { EventSink, RpcServer } from '../transport/types.ts';
import { WsRpcServer, type WsRpcServerOptions } from '../transport/ws-rpc-server.ts';
import { SHUTTING_DOWN_CHANNEL } from '@velto/shared/protocol/envelope';
import { keepAgentRegister } from './agent-register.ts';
import { bootstrapConfigArtifacts, ensureGlobalConfigExists } from './config-artifacts.ts';
import { acquireServerLock, recordServerAddress, releaseServerLock } from './lock-file.ts';
import { isSameToken, validateTokenEntropy } from './token.ts';

const GRACE_MS = 2_000;
/**
 * A string because it stands in for the environment variable and is parsed the same way.
 */
const DEFAULT_PORT = '9100';

interface ModelRefresh {
  startAll(): void | Promise<void>;
  stopAll?(): void;
}

/** What a host passes; everything optional falls back to the headless server's way. */
export interface BootstrapServerOptions<Manager> extends Pick<
  WsRpcServerOptions,
  | 'tls'
  | 'validateSessionCookie'
  | 'admitsOrigin'
  | 'onClientConnected'
  | 'serverVersion'
  | 'serverId'
  | 'localListener'
> {
  /** The token that every client must present; else `VELTO_SERVER_TOKEN`. */
  serverToken?: string;
  /**
   * May return undefined, in which case the headless platform is used as if no factory were given.
   */
  platformFactory?: () => PlatformServices | undefined;
  bundledAssetsRoot?: string;
  /**
   * Called before the lock is taken and before the session manager exists, so it can't rely on
   * either.
   */
  applyPlatformToSubsystems?: (platform: PlatformServices) => void;
  initModelRefreshService: () => ModelRefresh;
  createSessionManager: () => Manager;
  rpcHost?: string;
  /** 0 lets the system pick one. */
  rpcPort?: number;
  httpHandler?: RequestListener;
  cleanupClientResources?: (clientId: string) => void;
  /**
   * Called when the server already listens, but before the session manager is initialized.
   */
  bindRpcServer?: (manager: Manager, server: WsRpcServer) => void;
  createHandlerDeps: (parts: {
    sessionManager: Manager;
    platform: PlatformServices;
    oauthFlowStore: OAuthFlowStore;
  }) => HandlerDeps;
  /**
   * Has to register everything before it returns, since its result isn't awaited and the server
   * listens right after.
   */
  registerAllRpcHandlers: (server: RpcServer, deps: HandlerDeps, context: ServerHandlerContext) => void;
  setSessionEventSink: (manager: Manager, push: EventSink) => void;
  initializeSessionManager: (manager: Manager) => Promise<void>;
  cleanupSessionManager?: (manager: Manager) => Promise<void>;
  /** How long clients get to hear of a stop. */
  shutdownGraceMs?: number;
}

export interface BootstrapServerResult<Manager> {
  platform: PlatformServices;
  sessionManager: Manager;
  wsServer: WsRpcServer;
  oauthFlowStore: OAuthFlowStore;
  host: string;
  port: number;
  protocol: 'ws' | 'wss';
  token: string;
  serverHandlerContext: ServerHandlerContext;
  /** Stops the server; a second call does nothing. */
  stop(): Promise<void>;
}

/**
 * The option wins over the environment. The warning is returned instead of logged because the
 * token is judged before there is a logger.
 */
function resolveToken(given: string | undefined): { token: string; warning?: string } {
  const token = given ?? process.env.VELTO_SERVER_TOKEN;
  if (!token) {
    throw new Error('Server token is required. Pass options.serverToken or set VELTO_SERVER_TOKEN.');
  }
  const { ok, error, warning } = validateTokenEntropy(token);
  if (!ok) throw new Error(`Weak server token: ${error}`);
  return { token, warning };
}

/**
 * Fractions are cut off, so 9100.7 becomes 9100. Text that doesn't start with a number gives NaN
 * and is refused, as is anything outside 0 to 65,535.
 */
function resolvePort(given: number | undefined): number {
  const port = Math.trunc(given ?? Number.parseInt(process.env.VELTO_RPC_PORT ?? DEFAULT_PORT, 10));
  if (!Number.isFinite(port) || port < 0 || port > 65_535) throw new Error(`Invalid RPC port: ${port}`);
  return port;
}

/** Starts the server and the engines behind it, in the same order for every host. */
export async function bootstrapServer<Manager extends object>(
  options: BootstrapServerOptions<Manager>,
): Promise<BootstrapServerResult<Manager>> {
  // Comes first, so that a missing or weak token ends the start before anything has been changed.
  const { token, warning } = resolveToken(options.serverToken);
  const platform = options.platformFactory?.() ?? createHeadlessPlatform({ appVersion: options.serverVersion });
  const { logger } = platform;
  setBundledAssetsRoot(options.bundledAssetsRoot ?? process.env.VELTO_BUNDLED_ASSETS_ROOT ?? process.cwd());
  // Agents' scripts would otherwise run on whatever old Node is on the path.
  process.env.VELTO_NODE ||= process.execPath;
  if (warning) logger.warn(`[bootstrap] ${warning}`);
  options.applyPlatformToSubsystems?.(platform);
  const host = options.rpcHost ?? process.env.VELTO_RPC_HOST ?? '127.0.0.1';
  const port = resolvePort(options.rpcPort);
  // Before anything is written, or two servers would write it together.
  acquireServerLock(logger);
  // Needs the lock: it ends agents noted by an earlier server, and without the lock those could
  // belong to one that is still running.
  const closeAgentRegister = keepAgentRegister(logger);
  bootstrapConfigArtifacts(platform);
  ensureGlobalConfigExists(platform);
  // Agents inherit where it is, and windows ask for it only during the first set-up.
  await findGitBash().catch((error: unknown) => logger.warn('[bootstrap] Could not look for Git Bash:', error));

  const modelRefresh = options.initModelRefreshService();
  const sessionManager = options.createSessionManager();
  // Only creates the server; connections are accepted from `listen()` on.
  const wsServer = createServer(options, { host, port, token }, sessionManager, logger);
  const oauthFlowStore = new OAuthFlowStore();
  const serverHandlerContext: ServerHandlerContext = {
    getConnectedClientCount: () => wsServer.getConnectedClientCount(),
    serverId: options.serverId ?? 'headless',
    startedAt: Date.now(),
  };
  // Registered before it listens: a client that connects in between would be told of no channels and hide its features.
  const deps = options.createHandlerDeps({ sessionManager, platform, oauthFlowStore });
  options.registerAllRpcHandlers(wsServer, deps, serverHandlerContext);
  await wsServer.listen();
  options.bindRpcServer?.(sessionManager, wsServer);
  // `push` is handed over as a bare function and would lose its `this` without the binding.
  options.setSessionEventSink(sessionManager, wsServer.push.bind(wsServer));
  await options.initializeSessionManager(sessionManager);
  await modelRefresh.startAll();
  // Failing to listen on the requested address doesn't end the start. It is logged, and the
  // loopback address is reported and recorded instead.
  const { protocol, sharedListenerError } = wsServer;
  if (sharedListenerError) logger.error(`[bootstrap] Cannot listen on ${host}:${port}:`, sharedListenerError);
  // The port is read back from the server, because a requested 0 is replaced by the one the system
  // picked.
  const address = { host: sharedListenerError ? '127.0.0.1' : host, port: wsServer.port, protocol, token };
  const hostInUrl = address.host.includes(':') ? `[${address.host}]` : address.host;
  logger.info(`Velto server listening on ${protocol}://${hostInUrl}:${address.port}`);
  // The lock has been held since before the set-up, but only now is it known where the server can
  // be reached.
  recordServerAddress(address.host, address.port);

  const stop = createStop(options, {
    platform,
    sessionManager,
    wsServer,
    oauthFlowStore,
    modelRefresh,
    closeAgentRegister,
  });
  return {
    platform,
    sessionManager,
    wsServer,
    oauthFlowStore,
    ...address,
    serverHandlerContext,
    stop,
  };
}

function createServer<Manager extends object>(
  options: BootstrapServerOptions<Manager>,
  { host, port, token }: { host: string; port: number; token: string },
  sessionManager: Manager,
  logger: PlatformServices['logger'],
): WsRpcServer {
  const { tls, validateSessionCookie, onClientConnected, serverVersion, httpHandler, localListener } = options;
  return new WsRpcServer({
    host,
    port,
    requireAuth: true,
    // The comparison is left to `isSameToken`, so a token that only begins with the right one is
    // refused.
    validateToken: async (given) => isSameToken(given, token),
    tls,
    validateSessionCookie,
    admitsOrigin: options.admitsOrigin,
    onClientConnected,
    serverVersion,
    httpHandler,
    localListener,
    serverId: options.serverId ?? 'headless',
    onGuessing: (address) => logger.warn(`[bootstrap] Many wrong tokens from ${address}; refusals now wait`),
    // Cancels what was tied to this client: a pending device code sign-in, the host's resources,
    // then whatever the session manager keeps for it.
    onClientDisconnected(clientId) {
      cancelDeviceCodeSignIn(clientId);
      options.cleanupClientResources?.(clientId);
      try {
        // The method isn't part of what `Manager` promises, hence the cast and the optional call;
        // a manager without it is simply skipped.
        (sessionManager as { onClientDisconnected?: (id: string) => void }).onClientDisconnected?.(clientId);
      } catch {
        // The client is gone either way.
      }
    },
  });
}

interface Running<Manager> {
  platform: PlatformServices;
  sessionManager: Manager;
  wsServer: WsRpcServer;
  oauthFlowStore: OAuthFlowStore;
  modelRefresh: ModelRefresh;
  closeAgentRegister: () => Promise<void>;
}

/**
 * Returns a function that can be called repeatedly, while the steps inside run once and strictly
 * one after the other.
 */
function createStop<Manager>(
  {
    cleanupSessionManager,
    shutdownGraceMs = GRACE_MS,
  }: Pick<BootstrapServerOptions<Manager>, 'cleanupSessionManager' | 'shutdownGraceMs'>,
  { platform, sessionManager, wsServer, oauthFlowStore, modelRefresh, closeAgentRegister }: Running<Manager>,
): () => Promise<void> {
  const { logger } = platform;
  // Logs a failure and goes on, so one broken step can't keep the later ones from running or the
  // lock from being released.
  const attempt = async (what: string, step: () => unknown) => {
    try {
      await step();
    } catch (error) {
      logger.error(`[bootstrap] Failed to ${what}:`, error);
    }
  };
  const stop = async () => {
    logger.info('Shutting down...');
    // Clients are told while the connection is still open. The wait is skipped when nobody is
    // connected, so an idle server stops without the delay.
    await attempt('send shutdown notification', async () => {
      const notice = { reason: 'shutdown', graceMs: shutdownGraceMs, timestamp: Date.now() };
      wsServer.push(SHUTTING_DOWN_CHANNEL, { to: 'all' }, notice);
      if (wsServer.getConnectedClientCount() > 0) await wait(shutdownGraceMs);
    });
    await attempt('stop model refresh service', () => modelRefresh.stopAll?.());
    // Done while the socket is still open and before file changes are awaited, so that what the
    // cleanup writes is waited for too.
    await attempt('clean up session manager', () => cleanupSessionManager?.(sessionManager));
    await attempt('close WS server', () => wsServer.close());
    // Only now can nobody ask for more.
    await attempt('finish changes of files', fileWorkFinished);
    await attempt('dispose OAuth flow store', () => oauthFlowStore.dispose());
    // Stops noting new agents, and also hangs up the shell jobs still running.
    await attempt('remove temporary files of agents', closeAgentRegister);
    await attempt('save drafts', flushDrafts);
    // Last, because another server may take the folder as soon as the lock is gone, and drafts and
    // other files must be written by then.
    releaseServerLock();
  };
  // Whoever asks again ends the process next, so they have to wait for the same end.
  let stopping: Promise<void> | undefined;
  // The first call stores its promise and later calls get the same one, even after the stop has
  // finished.
  return () => (stopping ??= stop());
}
