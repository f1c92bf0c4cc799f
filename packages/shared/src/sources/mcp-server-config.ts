import { isDeepStrictEqual } from 'node:util';
import type { McpServerConfig } from '../mcp/types.ts';
import { normalizeMcpUrl } from '../mcp/url.ts';
import { debug } from '../utils/debug.ts';
import { mergeHeaders } from './api/request.ts';
import { getSourceCredentialManager } from './credential-manager.ts';
import { isMultiHeaderCredential, parseTextRecord, type ApiCredential } from './credentials/api-credential.ts';
import type { LoadedSource } from './types.ts';

/** Null when the source lacks its command or address, or the token that it is said to have. */
export function buildMcpServer(
  { config }: LoadedSource,
  token: string | null,
  credential?: ApiCredential | null,
  envSecrets?: Record<string, string>,
): McpServerConfig | null {
  const leaveOut = (reason: string) => {
    debug(`[SourceServerBuilder] ${config.slug} ${reason}`);
    return null;
  };
  if (config.type !== 'mcp' || !config.mcp) return null;
  const { transport, command, args, env, url, authType } = config.mcp;
  if (transport === 'stdio') {
    return command ? { type: 'stdio', command, args, env: { ...env, ...envSecrets } } : leaveOut('has no command');
  }
  if (!url) return leaveOut('has no URL');
  const signsIn = authType !== undefined && authType !== 'none';
  if (signsIn && !token && config.isAuthenticated) return leaveOut('needs re-authentication');
  const typed = isMultiHeaderCredential(credential) ? credential : undefined;
  // Typed headers are stored as one JSON text, which is no token.
  const isBearer = authType !== 'none' && token && !isDeepStrictEqual(parseTextRecord(token), typed);
  const headers = mergeHeaders(config.mcp.headers, typed, isBearer ? { Authorization: `Bearer ${token}` } : undefined);
  return {
    type: transport === 'sse' ? 'sse' : 'http',
    url: normalizeMcpUrl(url),
    ...(Object.keys(headers).length > 0 && { headers }),
  };
}

/** The secrets of a local server, after those that were written into its `config.json` have been moved to the store. */
export async function collectEnvSecrets(source: LoadedSource): Promise<Record<string, string> | undefined> {
  if (source.config.mcp?.transport !== 'stdio') return undefined;
  const credentials = getSourceCredentialManager();
  await credentials.absorbPlaintextEnvSecrets(source).catch((error: unknown) => {
    debug(`[SourceServerBuilder] Failed to move the secrets of ${source.config.slug}:`, error);
  });
  return credentials.loadEnvSecrets(source);
}
