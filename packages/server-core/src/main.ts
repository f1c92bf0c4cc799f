/*
 * Runs the server as a process of its own. It hands the bootstrap the TLS files and the callbacks
 * that create, fill, connect and empty the session manager, then ties the server's stop to the
 * signals of the process.
 */
import { readFileSync } from 'node:fs';
import { initializeBackendHostRuntime } from '@velto/shared/agent/backend/factory';
import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
import { bootstrapServer } from './bootstrap/index.ts';
import { buildBackendHostRuntimeContext } from './handlers/utils/index.ts';
import { registerCoreRpcHandlers } from './handlers/index.ts';
import { cleanupSessionFileWatchForClient } from './handlers/sessions/file-watch.ts';
import { initModelRefreshService, setFetcherPlatform } from './models/index.ts';
import type { PlatformServices } from './platform/index.ts';
import { setImageProcessor } from './services/image.ts';
import { SessionManager } from './sessions/session-manager.ts';
import { setSessionPlatform } from './sessions/runtime-hooks.ts';

/** The server without windows; its settings are environment variables. */

function readTls() {
  const { VELTO_RPC_TLS_CERT: cert, VELTO_RPC_TLS_KEY: key } = process.env;
  // An empty variable counts as unset. With just one of the two set, the start fails instead of
  // going on without TLS.
  if (!cert && !key) return undefined;
  if (!cert || !key) throw new Error('Set both VELTO_RPC_TLS_CERT and VELTO_RPC_TLS_KEY, or neither.');
  return { cert: readFileSync(cert), key: readFileSync(key) };
}

function applyPlatform(platform: PlatformServices): void {
  // Model fetchers throw as long as they have no platform, so this must run before the first model
  // refresh.
  setFetcherPlatform(platform);
  setSessionPlatform(platform);
  setImageProcessor(platform.imageProcessor);
  initializeBackendHostRuntime({ hostRuntime: buildBackendHostRuntimeContext(platform) });
}

const server = await bootstrapServer({
  tls: readTls(),
  applyPlatformToSubsystems: applyPlatform,
  initModelRefreshService,
  createSessionManager: () => new SessionManager(),
  createHandlerDeps: (parts) => parts,
  registerAllRpcHandlers: registerCoreRpcHandlers,
  cleanupClientResources: cleanupSessionFileWatchForClient,
  setSessionEventSink: (manager, push) => manager.setEventSink(push),
  async initializeSessionManager(manager) {
    // Comes before the manager initializes, so that a first start has a workspace too.
    ensureFirstWorkspace();
    await manager.initialize();
  },
  async cleanupSessionManager(manager) {
    await manager.flushAllSessions();
    await manager.stopAgents();
    manager.cleanup();
  },
});

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  // The process ends with 0 even if stopping fails. The listener is used up by its first call, so
  // a second signal of the same kind ends the process at once.
  process.once(signal, () => void server.stop().finally(() => process.exit(0)));
}
