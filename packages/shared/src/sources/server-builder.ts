/*
 * Sorts sources, given with their loaded secrets, into MCP server configs and API servers, both
 * keyed by slug, and gathers what went wrong per source. buildAll takes the entries one after
 * another: an MCP source goes through collectEnvSecrets and buildMcpServer, an API source through
 * buildApiServer, where chooseCredential picks the secret or its getter and authOf says how it is
 * sent. The shared builder keeps nothing between calls.
 */
import type { McpServerConfig } from '../mcp/types.ts';
import type { Summarize } from '../utils/large-response.ts';
import type { ApiConfig, ApiCredentialSource, ApiServer, CredentialGetter } from './api-tools.ts';
import { noteAnswer } from './api/note-answer.ts';
import type { ApiAuth } from './api/request.ts';
import type { ApiCredential } from './credentials/api-credential.ts';
import { buildMcpServer, collectEnvSecrets } from './mcp-server-config.ts';
import { isSourceUsable, type ApiSourceConfig, type FolderSourceConfig, type LoadedSource } from './types.ts';
import { messageOf } from '../utils/message-of.ts';

export const SERVER_BUILD_ERRORS = {
  AUTH_REQUIRED: 'Authentication required',
  TOKEN_EXPIRED: 'Token expired',
  CREDENTIALS_NEEDED: 'Credentials needed',
} as const;

/**
 * Given the token that the service has just refused, a getter from createTokenGetter may renew it
 * before it expires. It rejects when there is no token to give.
 */
type TokenGetter = (refused?: unknown) => Promise<string>;

interface SourceWithCredential {
  source: LoadedSource;
  token?: string | null;
  credential?: ApiCredential | null;
}

interface BuiltServers {
  mcpServers: Record<string, McpServerConfig>;
  apiServers: Record<string, ApiServer>;
  errors: { sourceSlug: string; error: string }[];
}

/** Turns the usable sources of a session into the servers that its agent is given. */
export class SourceServerBuilder {
  /**
   * buildAll calls the imported function itself, so a change to this member would not reach it.
   */
  readonly buildMcpServer = buildMcpServer;

  buildApiConfig(source: LoadedSource): ApiConfig {
    const { slug, api } = source.config;
    // Met only by direct callers: for a source without an api block, chooseCredential has already
    // made buildApiServer return null.
    if (!api) throw new Error(`Source '${slug}' has no api config`);
    const onAnswer = (answer: Response) => noteAnswer(source, answer);
    return { name: slug, baseUrl: api.baseUrl, defaultHeaders: api.defaultHeaders, auth: authOf(api), onAnswer };
  }

  async buildApiServer(
    source: LoadedSource,
    credential: ApiCredential | null,
    getToken?: TokenGetter,
    sessionPath?: string,
    summarize?: Summarize,
    getCredential?: CredentialGetter,
  ): Promise<ApiServer | null> {
    // A getter wins over the stored credential. A null credential becomes undefined here, the one
    // value that stands for a lacking secret below.
    const chosen = chooseCredential(source.config, getToken, getCredential ?? (credential || undefined));
    // Must stay a comparison with undefined: what chooseCredential gives for a public API has to
    // get through, or such APIs would have no server.
    if (chosen === undefined) return null;
    // Brings the MCP library, which the application starts without.
    const { createApiServer } = await import('./api-tools.ts');
    return createApiServer(this.buildApiConfig(source), chosen, sessionPath, summarize);
  }

  /** A source that can't be built leaves the others usable. */
  async buildAll(
    entries: readonly SourceWithCredential[],
    getTokenForSource?: (source: LoadedSource) => TokenGetter | undefined,
    sessionPath?: string,
    summarize?: Summarize,
    getCredentialForSource?: (source: LoadedSource) => CredentialGetter | undefined,
  ): Promise<BuiltServers> {
    const built: BuiltServers = { mcpServers: {}, apiServers: {}, errors: [] };
    for (const { source, token = null, credential = null } of entries) {
      if (!isSourceUsable(source)) continue;
      const { slug, type, mcp } = source.config;
      try {
        if (type === 'mcp') {
          const envSecrets = await collectEnvSecrets(source);
          const server = buildMcpServer(source, token, credential, envSecrets);
          if (server) built.mcpServers[slug] = server;
          else if (mcp && mcp.transport !== 'stdio' && mcp.authType !== 'none') {
            // For a local server or one without sign-in, a missing result has nothing to do with
            // signing in, so it is not told as such.
            built.errors.push({ sourceSlug: slug, error: SERVER_BUILD_ERRORS.AUTH_REQUIRED });
          }
        } else if (type === 'api') {
          const getToken = getTokenForSource?.(source);
          const getCredential = getCredentialForSource?.(source);
          const server = await this.buildApiServer(source, credential, getToken, sessionPath, summarize, getCredential);
          // Unlike an MCP source, an API without a credential is left out with no entry in errors.
          if (server) built.apiServers[slug] = server;
        }
      } catch (error) {
        built.errors.push({ sourceSlug: slug, error: messageOf(error) });
      }
    }
    return built;
  }
}

function chooseCredential(
  { type, api, provider, isAuthenticated }: FolderSourceConfig,
  getToken: TokenGetter | undefined,
  stored: ApiCredentialSource | undefined,
): ApiCredentialSource | undefined {
  if (type !== 'api' || !api) return undefined;
  // Stands before the check for 'none', so a Google or Slack source needs a sign-in whatever its
  // authType. The stored credential is not used as a fallback: without a getter there is no
  // server.
  if (provider === 'google' || provider === 'slack' || api.authType === 'oauth') {
    return isAuthenticated ? getToken : undefined;
  }
  if (api.authType === 'none') return '';
  // Microsoft's tokens last an hour, also for a source that calls them "bearer".
  const isRenewed = api.renewEndpoint !== undefined || provider === 'microsoft';
  // A "bearer" source with a renewEndpoint takes the getter if there is one and the stored token
  // otherwise; one without it, from another provider, keeps the stored token even when a getter is
  // given.
  return isRenewed && getToken ? getToken : stored;
}

/**
 * An authType that is not listed sends no credential. The default scheme applies only when
 * authScheme is undefined, while an empty headerName or queryParam is replaced, too.
 */
function authOf({ authType, authScheme = 'Bearer', headerName, queryParam }: ApiSourceConfig): ApiAuth {
  switch (authType) {
    case 'bearer':
    case 'oauth':
      return { type: 'bearer', authScheme };
    case 'header':
      return { type: 'header', headerName: headerName || 'x-api-key' };
    case 'query':
      return { type: 'query', queryParam: queryParam || 'api_key' };
    case 'basic':
      return { type: 'basic' };
    default:
      return { type: 'none' };
  }
}

let builder: SourceServerBuilder | undefined;

export function getSourceServerBuilder(): SourceServerBuilder {
  builder ??= new SourceServerBuilder();
  return builder;
}
