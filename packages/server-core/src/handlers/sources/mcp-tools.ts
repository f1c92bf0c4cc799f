/*
 * Lists the tools of one MCP source and tells for each whether the permission rules allow it as
 * read-only. A request first passes the checks on the stored config and status, then connects,
 * with one renewal of the credentials if the server refuses them. The outcome is written back to
 * the source's status, which the checks of the next request read. Errors are turned into text that
 * a user can act on, and they come back as a result with success false instead of a rejection.
 */
import { getAuthToolName } from '@velto/shared/agent/managers/source-auth';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { VeltoMcpClient } from '@velto/shared/mcp/client';
import { describeLaunchFailure, firstLineOf } from '@velto/shared/mcp/stdio-failure';
import { saysItWrites } from '@velto/shared/mcp/offered-tools';
import { isUnauthorized } from '@velto/shared/mcp/pool';
import { buildProxyToolName } from '@velto/shared/mcp/types';
import { isReadOnlyMcpToolWithConfig } from '@velto/shared/permissions/gate/mode-gate-sources';
import { permissionsConfigCache } from '@velto/shared/permissions/rules/permissions-config';
import type { RequestResult } from '@velto/shared/protocol/contract/index';
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { buildMcpServer, collectEnvSecrets } from '@velto/shared/sources/mcp-server-config';
import { loadSource, markSource, markSourceAuthenticated } from '@velto/shared/sources/storage';
import { TokenRefreshManager } from '@velto/shared/sources/token-refresh-manager';
import {
  isOAuthSource,
  isSourceUsable,
  sourceNeedsAuthentication,
  whyRefused,
  type LoadedSource,
} from '@velto/shared/sources/types';
import { isLocalMcpEnabled } from '@velto/shared/workspaces/settings';
import { EngineError, type EngineText, reasonOf, say, tell, tellFailure } from '@velto/shared/i18n/say';
import type { Logger } from '../../platform/types.ts';

/**
 * Used both when no server config can be built from the credentials and when a remote server
 * answers 401 or 403.
 */
const AUTHENTICATION_FAILED = say('engine.source.signInAgain');

export async function listMcpTools(
  workspaceId: string,
  slug: string,
  logger: Logger,
): Promise<RequestResult<'sources:getMcpTools'>> {
  const workspaceRootPath = getWorkspaceByNameOrId(workspaceId)?.rootPath;
  if (!workspaceRootPath) return { success: false, error: 'Workspace not found' };
  const source = loadSource(workspaceRootPath, slug);
  if (!source) return { success: false, error: 'Source not found' };
  const refusal = refusalOf(source);
  // A refusal ends the request, with one exception: a source without OAuth that lacks a sign-in
  // but still has a stored key is tried once more.
  if (refusal && !(refusal.lacks === 'sign-in' && (await hasRefusedKey(source)))) return { success: false, ...refusal };
  try {
    const listed = await fetchToolsSignedIn(source, logger);
    // Only the 'sign-in' refusal can get this far, and the listing has just disproved it, so the
    // status is put right.
    if (refusal) markSourceAuthenticated(workspaceRootPath, slug);
    // Where there is no sign-in, nothing else tells that it works.
    else if (!source.config.connectionStatus) markSource(workspaceRootPath, slug, { connectionStatus: 'connected' });
    // Only this source is named as active, so the rules of other sources do not count as active
    // here.
    const rules = permissionsConfigCache.getMergedConfig({ workspaceRootPath, activeSourceSlugs: [slug] });
    const tools = listed.map((tool) => {
      const { name, description } = tool;
      const mayWrite = saysItWrites(tool, listed);
      // With 'list' and 'create' allowed and 'create' denied, list_issues comes out as allowed and
      // create_issue does not.
      return {
        name,
        description,
        allowed: isReadOnlyMcpToolWithConfig(buildProxyToolName(slug, name), rules, mayWrite),
      };
    });
    return { success: true, tools };
  } catch (error) {
    // The attempt with the old key failed, so the answer is the same as if it had not been made,
    // and the page still offers the sign-in.
    if (refusal) return { success: false, ...refusal };
    const reason = explain(error, source.config.mcp?.transport === 'stdio');
    logger.error(`Failed to get MCP tools: ${firstLineOf(reason.words)}`);
    return tellFailure(reason);
  }
}

/** Its service may take the key again, such as after its user has paid. After a sign-out there is none. */
const hasRefusedKey = async (source: LoadedSource): Promise<boolean> =>
  !isOAuthSource(source) && (await getSourceCredentialManager().load(source)) !== null;

/**
 * The part of a failed answer besides its success flag; 'lacks' names what the user has to supply
 * or switch on.
 */
type Refusal = Omit<RequestResult<'sources:getMcpTools'>, 'success' | 'tools'>;

/**
 * Returns the first reason not to connect, or undefined if the source may be tried. The order
 * matters: a local server that is switched off is reported before its sign-in or status, and a
 * needed sign-in before an earlier failure.
 */
function refusalOf(source: LoadedSource): Refusal | undefined {
  const { config, workspaceRootPath } = source;
  const { type, mcp, connectionStatus, connectionError, said } = config;
  if (type !== 'mcp') return { error: 'Source is not an MCP server' };
  if (!mcp) return { error: 'MCP config not found' };
  if (mcp.transport === 'stdio' && !isLocalMcpEnabled(workspaceRootPath)) {
    return { ...tell({ error: say('engine.source.localOff') }), lacks: 'local-servers' };
  }
  if (connectionStatus === 'needs_auth' || sourceNeedsAuthentication(source)) {
    return { ...tell({ error: say('engine.source.needsSignIn') }), lacks: 'sign-in' };
  }
  if (connectionStatus === 'failed') {
    // The stored error goes out together with its 'said' companion; without a stored error a
    // general text takes its place.
    return connectionError ? { error: connectionError, said } : tell({ error: say('engine.server.connectionFailed') });
  }
  if (connectionStatus === 'untested') return tell({ error: say('engine.source.untested') });
  if (mcp.transport === 'stdio')
    return mcp.command ? undefined : { error: 'Stdio MCP source is missing required "command" field' };
  return mcp.url ? undefined : { error: 'MCP source URL is required for HTTP/SSE transport' };
}

/** A server may refuse a token that has time left. Without a new one the source's page has to offer a sign-in. */
async function fetchToolsSignedIn(source: LoadedSource, logger: Logger) {
  const credentials = getSourceCredentialManager();
  try {
    // There is one retry at most: the second fetchTools has no handler of its own, so its error
    // goes to the outer catch.
    return await fetchTools(source, logger).catch(async (error: unknown) => {
      // If the refresh yields nothing, the server's own error is thrown on, so that the outer
      // catch still recognises it as unauthorized.
      if (!isUnauthorized(error) || !(await credentials.refresh(source))) throw error;
      return fetchTools(source, logger);
    });
  } catch (error) {
    // From now on refusalOf answers with 'sign-in' for this source, until a sign-in or a
    // successful listing changes the status.
    if (isUnauthorized(error) && getAuthToolName(source)) credentials.markSourceNeedsReauth(source, whyRefused(source));
    throw error;
  }
}

/** Connects as an agent would, so that the list shows what an agent gets. */
async function fetchTools(source: LoadedSource, logger: Logger) {
  const credentials = getSourceCredentialManager();
  const refresher = new TokenRefreshManager(credentials);
  if (await refresher.needsRefresh(source)) {
    const { success, reason } = await refresher.ensureFreshToken(source);
    // A failed renewal stops only a source that counts as usable. Any other goes on with what is
    // stored, and the server decides.
    if (!success && isSourceUsable(source)) throw new Error(reason);
  }
  // Read after the renewal above, since a token fetched earlier could be the one that was just
  // replaced.
  const token = await credentials.getToken(source);
  const credential = await credentials.getApiCredential(source);
  const server = buildMcpServer(source, token, credential, await collectEnvSecrets(source));
  if (!server) throw new EngineError(AUTHENTICATION_FAILED);
  const isLocal = server.type === 'stdio';
  // Without the query, in which some servers take their key.
  logger.info(
    isLocal ? `Fetching MCP tools via stdio: ${server.command}` : `Fetching MCP tools from ${server.url.split('?')[0]}`,
  );
  // A server that is not stdio is opened with transport 'http', whatever its own type says.
  const client = new VeltoMcpClient(isLocal ? { ...server, transport: 'stdio' } : { ...server, transport: 'http' });
  try {
    // The await is needed: without it the finally block would close the client while the list is
    // still on its way.
    return await client.listTools();
  } finally {
    await client.close();
  }
}

/** The status as a word of its own: the same digits may be part of a port's number. */
function explain(error: unknown, isLocal: boolean): EngineText {
  const own = reasonOf(error);
  if (!(error instanceof Error)) return own;
  // Node reports a program that it cannot start as, for example, 'spawn no-such ENOENT', from
  // which this takes 'no-such'.
  const [, command] = /^spawn (.+) E\w+$/.exec(error.message) ?? [];
  if (command) return describeLaunchFailure(error.message, command) ?? own;
  // A local server's error may quote the status of another service, such as the one that should have given its program.
  if (isLocal) return own;
  if (/\b404\b/.test(error.message)) {
    return say('engine.source.endpointMissing');
  }
  // Matches 401 and 403 but not 402. A message that also holds 404 has already been answered
  // above.
  if (/\b40[13]\b/.test(error.message)) return AUTHENTICATION_FAILED;
  const { cause } = error;
  // Node's fetch rejects with just 'fetch failed' when the connection fails and keeps the real
  // reason in the cause, so that is what the user is told.
  if (error.message !== 'fetch failed' || !(cause instanceof Error)) return own;
  return say('engine.source.unreachable', { reason: cause.message });
}
