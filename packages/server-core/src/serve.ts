import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
import { prepareProxies } from '@velto/shared/config/proxy';
import { getAppVersion } from '@velto/shared/version';
import { endProcess } from '@velto/shared/utils/end-process';
import { messageOf } from '@velto/shared/utils/message-of';
import { applyPlatformToServer } from './bootstrap/apply-platform.ts';
import { bootstrapServer } from './bootstrap/index.ts';
import { createMessagingHost, type MessagingHost } from './bootstrap/messaging-host.ts';
import { stopSessions } from './bootstrap/stop-sessions.ts';
import { registerCoreRpcHandlers } from './handlers/index.ts';
import { cleanupSessionFileWatchForClient } from './handlers/sessions/file-watch.ts';
import { tidyAfterStart } from './handlers/sessions/unused.ts';
import { initModelRefreshService } from './models/index.ts';
import { onEndSignal } from './platform/end-signals.ts';
import { surviveUncaughtErrors } from './platform/process-errors.ts';
import { SessionManager } from './engines/session-manager.ts';
import { isWindowOrigin } from './transport/window-origin.ts';
import { createTriggerHost, isLoopbackHost } from './triggers/host.ts';

/** The server without windows; its settings are environment variables. */

const SHUTDOWN_LIMIT_MS = 20_000;

function readTls() {
  const { VELTO_RPC_TLS_CERT: cert, VELTO_RPC_TLS_KEY: key } = process.env;
  if (!cert && !key) return undefined;
  if (!cert || !key) throw new Error('Set both VELTO_RPC_TLS_CERT and VELTO_RPC_TLS_KEY, or neither.');
  return { cert: readFileSync(cert), key: readFileSync(key) };
}

/** For whoever typed the command: the reason without a stack, and what to type instead. */
function refuseStart(error: unknown): never {
  console.error(`The server could not start. ${messageOf(error)}`);
  if (!process.env.VELTO_SERVER_TOKEN) {
    const command = `VELTO_SERVER_TOKEN=${randomBytes(24).toString('hex')} npm run server`;
    console.error(`Windows sign in with the token. With a new one:\n\n  ${command}\n`);
  }
  if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') console.error('VELTO_RPC_PORT names another port.');
  process.exit(1);
}

const rpcHost = process.env.VELTO_RPC_HOST ?? '127.0.0.1';
const triggers = createTriggerHost(rpcHost);
let messaging: MessagingHost;

// Agents inherit the proxy of the settings.
await prepareProxies();
const server = await bootstrapServer({
  rpcHost,
  serverVersion: getAppVersion(),
  httpHandler: triggers.httpHandler,
  tls: readTls(),
  admitsOrigin: isWindowOrigin,
  applyPlatformToSubsystems: applyPlatformToServer,
  initModelRefreshService,
  createSessionManager: () => triggers.connect(new SessionManager()),
  createHandlerDeps(parts) {
    messaging = createMessagingHost(parts);
    return { ...parts, messagingRegistry: messaging.registry };
  },
  registerAllRpcHandlers(rpc, deps, context) {
    deps.sessionManager.engine.browser.server = rpc;
    registerCoreRpcHandlers(rpc, deps, context);
  },
  cleanupClientResources: cleanupSessionFileWatchForClient,
  setSessionEventSink: (_manager, push) => messaging.setSessionEventSink(push),
  async initializeSessionManager(manager) {
    ensureFirstWorkspace();
    await manager.initialize();
    messaging.start();
  },
  cleanupSessionManager: (manager) => stopSessions(manager, messaging),
}).catch(refuseStart);
const { logger } = server.platform;
logger.info('To use it, add a remote workspace in the application, with this address and the token.');
if (server.protocol === 'ws' && !isLoopbackHost(server.host)) {
  logger.warn(
    'The application refuses an unencrypted address on another machine. ' +
      'Set VELTO_RPC_TLS_CERT and VELTO_RPC_TLS_KEY, or connect through a tunnel.',
  );
}

// Only now: a server that could not start has to end.
surviveUncaughtErrors(logger);
// Ctrl+C comes twice, from the terminal and from the script that started us; a signal that nobody hears kills at once.
onEndSignal(shutDown);

tidyAfterStart({ ...server, messagingRegistry: messaging!.registry }, server.host);

// Loading the agents' code takes half a second, in which nobody is served. With the first message it would come amid
// the work of others.
server.sessionManager.engine.agents
  .preload()
  .catch((error: unknown) => logger.warn('What agents need could not be loaded ahead:', error));

function shutDown(): void {
  setTimeout(() => {
    logger.error('The shutdown took too long and is cut short');
    void endProcess(1);
  }, SHUTDOWN_LIMIT_MS);
  void server.stop().finally(() => endProcess(0));
}
