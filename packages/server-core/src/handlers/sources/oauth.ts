/*
 * Runs the OAuth sign-in of a source across two calls from the window, with the state between them
 * held in the pending-flow store. Start prepares the flow and hands out the consent address, and
 * complete exchanges the code that the consent page returned. A flow is looked up by its state and
 * must match the flow id and the client that began it before it is completed or cancelled. After a
 * finished exchange or a sign-out the workspace's windows are sent the new list of sources.
 */
import { randomUUID } from 'node:crypto';
import { createPendingFlow, type PendingOAuthFlow } from '@velto/shared/auth/oauth-flow-store';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { sourcesForWindows } from '@velto/shared/sources/inline-secrets';
import { loadSourceOrThrow, loadWorkspaceSources } from '@velto/shared/sources/storage';
import { engineError } from '@velto/shared/i18n/say';
import { getWorkspaceOrThrow } from '../../domain/index.ts';
import { requireUnchangedSource } from '../../sessions/agent-services/auth-requests.ts';
import { pushTyped } from '../../transport/push-typed.ts';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

export const HANDLED_CHANNELS = [C.oauth.START, C.oauth.COMPLETE, C.oauth.CANCEL, C.oauth.REVOKE] as const;

type Deps = Pick<HandlerDeps, 'platform' | 'oauthFlowStore' | 'sessionManager'>;

/** The server's half of a source's sign-in. The verifier, the client's secret and the tokens never reach a window. */
export function registerOAuthHandlers(server: RpcServer, deps: Deps): void {
  const { oauthFlowStore: flows } = deps;
  const { logger } = deps.platform;

  server.handle(C.oauth.START, async (context, { sourceSlug, callbackPort, callbackUrl, sessionId, authRequestId }) => {
    const { workspaceId, source } = findSource(context, sourceSlug);
    // Both ids are present only if a session's request led to this sign-in. The check stands
    // before the flow is prepared, so a rejection leaves an earlier pending flow in place.
    if (sessionId && authRequestId) {
      await requireUnchangedSource(deps.sessionManager.engine, sessionId, authRequestId, source);
    }
    // The consent address goes only to the window; the rest of what was prepared is kept in the
    // store for the exchange.
    const { authUrl, ...flow } = await getSourceCredentialManager().prepareOAuth(source, { callbackPort, callbackUrl });
    const flowId = randomUUID();
    const owner = { ownerClientId: context.clientId, workspaceId, sessionId, authRequestId };
    // An earlier consent page that is answered late must not put its account over this one.
    flows.removeWhere((earlier) => earlier.workspaceId === workspaceId && earlier.sourceSlug === sourceSlug);
    flows.store(createPendingFlow({ ...flow, ...owner, flowId, source, sourceSlug }));
    logger.info(`[OAuth] Flow started for ${sourceSlug} (flow=${flowId})`);
    return { authUrl, state: flow.state, flowId };
  });
  server.handle(C.oauth.COMPLETE, (context, { flowId, code, state }) => {
    // A state that was completed, cancelled or replaced by a newer start finds nothing here.
    const flow = flows.getByState(state);
    if (!flow) throw engineError('engine.signIn.unknownFlow');
    if (flow.flowId !== flowId) throw new Error('Flow ID mismatch');
    if (flow.ownerClientId !== context.clientId) throw engineError('engine.signIn.otherClient');
    // Applies only to a client that is bound to a workspace; one without passes on the strength of
    // the client check above.
    if (context.workspaceId && context.workspaceId !== flow.workspaceId) throw new Error('Workspace mismatch');
    // The flow is removed before the first await in there, so of two simultaneous calls with the
    // same state the second fails the look-up above.
    return completeOAuthFlow(server, deps, flow, code);
  });
  server.handle(C.oauth.CANCEL, ({ clientId }, { flowId, state }) => {
    const flow = flows.getByState(state);
    // A cancel that does not match is ignored without an error, and the flow stays open for its
    // owner.
    if (!flow || flow.flowId !== flowId || flow.ownerClientId !== clientId) return;
    flows.remove(state);
    logger.info(`[OAuth] Flow cancelled for ${flow.sourceSlug}`);
  });
  server.handle(C.oauth.REVOKE, async (context, { sourceSlug }) => {
    const { workspaceId, source } = findSource(context, sourceSlug);
    // Awaited before the push, so that the list which the windows get shows the source as signed
    // out.
    await getSourceCredentialManager().signOut(source);
    pushSources(server, workspaceId);
    logger.info(`[OAuth] Revoked credentials for ${sourceSlug}`);
    return { success: true };
  });
}

/**
 * Redeems the code, tells the waiting session if there is one, and then tells the windows. The
 * caller must have checked that the flow belongs to the client.
 */
async function completeOAuthFlow(server: RpcServer, deps: Deps, flow: PendingOAuthFlow, code: string) {
  const { source, sourceSlug, provider, sessionId, authRequestId: requestId } = flow;
  // Before the exchange: a provider that sees a code twice withdraws the tokens that it gave for it.
  deps.oauthFlowStore.remove(flow.state);
  const result = await getSourceCredentialManager().exchangeAndStore(source, provider, { ...flow, code });
  try {
    if (sessionId && requestId) {
      // The result is passed on whether or not the exchange succeeded, so that the session's
      // request does not stay open after a refusal.
      await deps.sessionManager.completeAuthRequest(sessionId, { ...result, requestId, sourceSlug });
    }
  } finally {
    // By now the exchange may have changed the stored source, so the windows are told even if
    // completing the session's request throws.
    pushSources(server, flow.workspaceId);
  }
  deps.platform.logger.info(`[OAuth] Flow complete for ${sourceSlug} (success=${result.success})`);
  return result;
}

/**
 * The workspace comes from the client's connection and not from the request, so a window reaches
 * only sources of the workspace it is bound to.
 */
function findSource({ workspaceId }: RequestContext, slug: string) {
  if (!workspaceId) throw new Error('No workspace bound to this client');
  return { workspaceId, source: loadSourceOrThrow(getWorkspaceOrThrow(workspaceId).rootPath, slug) };
}

function pushSources(server: RpcServer, nameOrId: string): void {
  const workspace = getWorkspaceByNameOrId(nameOrId);
  // Windows are addressed by the workspace's id, though the argument may be its name. If the
  // workspace cannot be found, the argument is used as it is, with an empty list.
  const workspaceId = workspace?.id ?? nameOrId;
  const sources = workspace ? sourcesForWindows(loadWorkspaceSources(workspace.rootPath)) : [];
  pushTyped(server, C.sources.CHANGED, { to: 'workspace', workspaceId }, workspaceId, sources);
}
