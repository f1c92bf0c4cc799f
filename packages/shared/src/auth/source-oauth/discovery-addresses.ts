import { isLoopbackHost } from '../../utils/network/loopback.ts';

export const OAUTH_METADATA_PATH = '/.well-known/oauth-authorization-server';
const OPENID_METADATA_PATH = '/.well-known/openid-configuration';
const RESOURCE_METADATA_PATH = '/.well-known/oauth-protected-resource';

const PRIVATE_ADDRESS = /^(?=[\d.]+$)(0|10|127|172\.(1[6-9]|2\d|3[01])|192\.168|169\.254)\./;

/** An address that a server names must not lead into the user's own network. */
export function isUrlSafeToFetch(address: string): { safe: boolean; reason?: string } {
  const url = URL.parse(address);
  if (!url) return { safe: false, reason: 'Invalid URL' };
  if (url.protocol !== 'https:') return { safe: false, reason: 'URL must use HTTPS' };
  if (isLoopbackHost(url.hostname)) return { safe: false, reason: 'Localhost not allowed' };
  if (PRIVATE_ADDRESS.test(url.hostname)) return { safe: false, reason: 'Private IP range not allowed' };
  return { safe: true };
}

const machineOf = ({ hostname }: URL): string => (isLoopbackHost(hostname) ? 'localhost' : hostname);

/** Also where an MCP server in the user's own network names another address of the machine that it runs on. */
export function mayBeNamedBy(mcpUrl: string, address: string): { safe: boolean; reason?: string } {
  const [server, named] = [URL.parse(mcpUrl), URL.parse(address)];
  const isOwn = server && named && machineOf(server) === machineOf(named) && !isUrlSafeToFetch(mcpUrl).safe;
  return isOwn ? { safe: true } : isUrlSafeToFetch(address);
}

/** Where a server describes itself when its refusal doesn't say. */
export function resourceMetadataCandidates(mcpUrl: string): string[] {
  const { origin, pathname } = new URL(mcpUrl);
  const wellKnown = origin + RESOURCE_METADATA_PATH;
  return pathname === '/' ? [wellKnown] : [wellKnown + pathname, wellKnown];
}

/** Whether the server is what it says it is: with a token for another one it could pass for the user there. */
export function isPartOfResource(mcpUrl: string, resource: string): boolean {
  const [server, named] = [URL.parse(mcpUrl), URL.parse(resource)];
  if (!server || !named || server.protocol !== named.protocol || server.port !== named.port) return false;
  const folder = named.pathname.replace(/\/?$/, '/');
  return machineOf(server) === machineOf(named) && `${server.pathname}/`.startsWith(folder);
}

/** RFC 8414 puts the well-known part before the issuer's path, OpenID Connect after it; servers do either. */
export function authServerMetadataCandidates(issuer: string): string[] {
  const base = issuer.replace(/\/$/, '');
  const url = URL.parse(base);
  if (!url) return [base + OAUTH_METADATA_PATH];
  const candidates = [OAUTH_METADATA_PATH, OPENID_METADATA_PATH].flatMap((wellKnown) =>
    url.pathname === '/' ? [base + wellKnown] : [url.origin + wellKnown + url.pathname, base + wellKnown],
  );
  return [...new Set(candidates)];
}

export function parseResourceMetadataFromHeader(header: string | null): string | undefined {
  const match = /\bresource_metadata\s*=\s*(?:"([^"]+)"|([^\s,"]+))/i.exec(header ?? '');
  return match?.[1] ?? match?.[2];
}
