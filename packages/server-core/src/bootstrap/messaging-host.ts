/*
 * Joins the messaging gateway to the session engine: the gateway gets access to sessions,
 * credentials, folders and proxies, and the engine gets the gateway's registry. The caller first
 * sets the event sink, so that the engine's events reach chats and clients, and calls start once
 * the sessions are read. At the end it calls dispose.
 */
import { join } from 'node:path';
import { createMessagingBootstrap, type MessagingBootstrapOptions } from '@velto/messaging-gateway/bootstrap';
import { parseEndpoints } from '@velto/messaging-gateway/endpoints';
import { createMessagingLogger } from '@velto/messaging-gateway/logger';
import { getWorkspaceDataPath } from '@velto/shared/config/paths';
import { getUsedProxies } from '@velto/shared/config/proxy';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { SUBPROCESSES } from '@velto/shared/subprocesses';
import { findMessagingFolder } from '@velto/shared/workspaces/places';
import { chooseProxy } from '@velto/shared/utils/network/proxy-choice';
import type { HandlerDeps } from '../handlers/deps.ts';
import { storeAttachment } from '../handlers/files/store-attachment.ts';
import type { EventSink } from '../transport/types.ts';

export type MessagingHost = ReturnType<typeof createMessagingHost>;

/**
 * Reads the proxies at each call, so a changed setting counts from the next one; undefined when
 * none are in use.
 */
function proxyFor(url: string): string | undefined {
  const proxies = getUsedProxies();
  return proxies && chooseProxy(url, proxies);
}

/** The messaging gateway as every host runs it. */
export function createMessagingHost(
  deps: Pick<HandlerDeps, 'sessionManager' | 'platform'>,
  options: Partial<MessagingBootstrapOptions> = {},
) {
  const { sessionManager, platform } = deps;
  // The options are spread last and so replace any default, as when a test brings its own
  // platforms and logger.
  const messaging = createMessagingBootstrap({
    sessionManager,
    credentialManager: getCredentialManager(),
    storeAttachment: (workspaceId, sessionId, file) => storeAttachment(deps, workspaceId, sessionId, file),
    getMessagingDir: (workspaceId) => join(getWorkspaceDataPath(workspaceId), 'messaging'),
    // Looks in the workspace's own root folder, not in its data path; undefined when the workspace
    // is unknown.
    getLegacyMessagingDir(workspaceId) {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      return workspace ? findMessagingFolder(workspace.rootPath) : undefined;
    },
    whatsapp: { workerEntry: join(import.meta.dirname, '../../../..', SUBPROCESSES['messaging-whatsapp-worker']) },
    endpoints: parseEndpoints(process.env.VELTO_MESSAGING_ENDPOINTS),
    proxyFor,
    logger: createMessagingLogger(platform.logger),
    ...options,
  });
  sessionManager.setMessagingRegistry(messaging.registry);

  return {
    registry: messaging.registry,
    dispose: messaging.dispose,
    /** Sends the engine's events to the clients and to the chats. */
    setSessionEventSink(push: EventSink): void {
      // The gateway's own events go straight to the clients, while the engine's pass through the
      // wrapper, which also serves the chats.
      messaging.setPublisher(push);
      sessionManager.setEventSink(messaging.wrapSink(push));
    },
    /** Once the sessions are read: messages that waited on a platform arrive at once and must find theirs. */
    start(): void {
      // The bindings are asked for only after the workspaces are initialized.
      const ids = sessionManager.getWorkspaces().map(({ id }) => id);
      messaging.initializeWorkspaces(ids);
      const bindings = ids.flatMap((id) => messaging.registry.getBindings(id));
      // Several chats can be bound to one session; the set makes it go on once. Nothing is
      // awaited, and a session that fails is logged without holding up the others.
      for (const sessionId of new Set(bindings.map((binding) => binding.sessionId))) {
        sessionManager
          .goOnUnseen(sessionId)
          .catch((error: unknown) => platform.logger.error(`Session ${sessionId} does not go on:`, error));
      }
    },
  };
}
