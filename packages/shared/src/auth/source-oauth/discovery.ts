/*
 * Works out where a user of an MCP server has to sign in. The server is asked first: its 401 leads
 * to a resource document, which names an issuer, whose metadata holds the endpoints. If that route
 * gives nothing, well-known addresses on the server's own origin are tried. The steps keep no
 * shared state; failures become a reported line and null, which lets the caller go on to its next
 * address.
 */
import { say } from '../../i18n/say.ts';
import { isRecord } from '../../utils/is-record.ts';
import {
  authServerMetadataCandidates,
  isPartOfResource,
  mayBeNamedBy,
  OAUTH_METADATA_PATH,
  parseResourceMetadataFromHeader,
  resourceMetadataCandidates,
} from './discovery-addresses.ts';
import { textOf } from './token-request.ts';
import { messageOf } from '../../utils/message-of.ts';
import { limitResponse, LONGEST_RECORD } from '../../utils/network/response-text.ts';

export const DISCOVERY_TIMEOUT_MS = 5000;

export interface OAuthMetadata {
  authorization_endpoint: string;
  token_endpoint: string;
  registration_endpoint?: string;
  token_endpoint_auth_methods_supported?: string[];
  /** What the MCP server calls itself. Sign-ins that serve several want to know for which one a token is. */
  resource?: string;
}

/**
 * `resource` is undefined when the document claims a name that `isPartOfResource` does not accept
 * for the server.
 */
interface ProtectedResource {
  issuer: string;
  resource?: string;
}

type Progress = ((line: string) => void) | undefined;

/**
 * Returns null so that a caller can report and give up in one statement.
 */
function fail(report: Progress, reason: string): null {
  report?.(`  ✗ ${reason}`);
  return null;
}

/**
 * `AbortSignal.timeout` aborts with an error of this name, which tells a time limit from other
 * network failures.
 */
const isTimeout = (error: unknown) => error instanceof Error && error.name === 'TimeoutError';

/** The limits cover the body too, so that a server which never finishes can't hold a sign-in or fill the memory. */
export async function fetchWithTimeout(url: string, request: RequestInit = {}, timeoutMs = DISCOVERY_TIMEOUT_MS) {
  // The signal comes after the spread, so it replaces a signal given in `request`.
  return limitResponse(await fetch(url, { ...request, signal: AbortSignal.timeout(timeoutMs) }), LONGEST_RECORD);
}

/** Finds the authorization server of an MCP server from nothing but its address. Never throws. */
export async function discoverOAuthMetadata(mcpUrl: string, report?: Progress): Promise<OAuthMetadata | null> {
  const url = URL.parse(mcpUrl);
  if (!url) {
    report?.(`Invalid MCP URL: ${mcpUrl}`);
    return null;
  }
  report?.(`Discovering OAuth metadata for ${mcpUrl}`);
  // `origin` leaves out path and query. For a server at /mcp the plain metadata path is tried
  // first, then the same with /mcp after it.
  const wellKnown = url.origin + OAUTH_METADATA_PATH;
  const metadata =
    (await discoverViaProtectedResource(mcpUrl, report)) ??
    (await firstMetadata([wellKnown, wellKnown + url.pathname], report));
  if (!metadata) report?.(say('engine.source.noSignIn', { address: mcpUrl }).words);
  return metadata;
}

export async function discoverViaProtectedResource(mcpUrl: string, report?: Progress): Promise<OAuthMetadata | null> {
  report?.('  Trying RFC 9728 protected resource discovery...');
  try {
    const { status, headers } = await probe(mcpUrl, report);
    // Any other status, even 200, ends this route, and `discoverOAuthMetadata` turns to the
    // well-known addresses.
    if (status !== 401) return fail(report, `Expected 401, got ${status}`);
    const hint = parseResourceMetadataFromHeader(headers.get('www-authenticate'));
    // The null is ignored here on purpose: the line is reported, and the search goes on with the
    // candidate addresses.
    if (!hint) fail(report, 'No resource_metadata in WWW-Authenticate header');
    // A hint is tried alone. If it leads nowhere, the candidates are not tried after it.
    const found = await firstResource(hint ? [hint] : resourceMetadataCandidates(mcpUrl), mcpUrl, report);
    const metadata = found && (await firstMetadata(authServerMetadataCandidates(found.issuer), report));
    // The metadata comes from the issuer and knows nothing of the resource, so the name is added
    // here. Metadata found by the fallback has none.
    return metadata && { ...metadata, resource: found.resource };
  } catch (error) {
    return fail(report, isTimeout(error) ? 'Request timeout' : `RFC 9728 discovery failed: ${messageOf(error)}`);
  }
}

async function firstResource(addresses: string[], mcpUrl: string, report: Progress) {
  for (const address of addresses) {
    const found = await fetchProtectedResourceMetadata(address, report, mcpUrl);
    if (found) return found;
  }
  return null;
}

/**
 * Moves to the next method only on 405. If HEAD gives 405 and GET gives 401, the GET answer is
 * returned and no POST is sent. Callers can use status and headers only, as the body is cancelled.
 */
async function probe(mcpUrl: string, report: Progress): Promise<Response> {
  const ask = async (request: RequestInit) => {
    const response = await fetchWithTimeout(mcpUrl, request);
    // The answer may be an event stream, which never ends.
    await response.body?.cancel();
    return response;
  };
  const head = await ask({ method: 'HEAD' });
  if (head.status !== 405) return head;
  report?.('  HEAD not supported, trying GET...');
  const get = await ask({ method: 'GET' });
  if (get.status !== 405) return get;
  report?.('  GET not supported, trying POST...');
  return ask({ method: 'POST', headers: { 'Content-Type': 'application/json' }, body: '{}' });
}

export function isProtectedResourceMetadata(
  value: unknown,
): value is { resource: string; authorization_servers?: string[] } {
  if (!isRecord(value) || typeof value.resource !== 'string') return false;
  // A missing list counts as empty and passes; null gets no default and fails. The empty list is
  // turned down later, when no issuer is found.
  const { authorization_servers: servers = [] } = value;
  return Array.isArray(servers) && servers.every((server) => typeof server === 'string');
}

/** Gives the resource's first authorization server, and the name under which it knows the resource. */
export async function fetchProtectedResourceMetadata(
  metadataUrl: string,
  report?: Progress,
  mcpUrl = metadataUrl,
): Promise<ProtectedResource | null> {
  // Checked before the fetch, because the address may come from the server's own header. The
  // issuer below passes the same check against the same `mcpUrl`.
  const own = mayBeNamedBy(mcpUrl, metadataUrl);
  if (!own.safe) return fail(report, `Unsafe URL rejected: ${own.reason}`);
  report?.('  Fetching protected resource metadata...');
  try {
    const response = await fetchWithTimeout(metadataUrl);
    if (!response.ok) return fail(report, `${response.status} at metadata endpoint`);
    const metadata: unknown = await response.json();
    if (!isProtectedResourceMetadata(metadata)) return fail(report, 'Invalid protected resource metadata format');
    // Further servers in the list are not tried. An absent list, an empty one and an empty name
    // all end in the next line's failure.
    const issuer = metadata.authorization_servers?.[0];
    if (!issuer) return fail(report, 'No authorization_servers in protected resource metadata');
    const { safe, reason } = mayBeNamedBy(mcpUrl, issuer);
    if (!safe) return fail(report, `Unsafe authorization server URL rejected: ${reason}`);
    report?.('  ✓ Found authorization server');
    const { resource } = metadata;
    // An unaccepted name costs only the name: the issuer is still used, and the sign-in goes on
    // without a resource.
    return { issuer, resource: isPartOfResource(mcpUrl, resource) ? resource : undefined };
  } catch (error) {
    if (isTimeout(error)) return fail(report, 'Request timeout fetching protected resource metadata');
    return fail(report, `Error fetching protected resource metadata: ${messageOf(error)}`);
  }
}

async function firstMetadata(addresses: string[], report: Progress): Promise<OAuthMetadata | null> {
  for (const address of addresses) {
    const metadata = await tryFetchAuthServerMetadata(address, report);
    if (metadata) return metadata;
  }
  return null;
}

export async function tryFetchAuthServerMetadata(url: string, report?: Progress): Promise<OAuthMetadata | null> {
  report?.(`  Trying: ${url}`);
  try {
    // Twice the usual limit, 2 × 5000 = 10000 ms for each address, body included.
    const response = await fetchWithTimeout(url, {}, 2 * DISCOVERY_TIMEOUT_MS);
    if (!response.ok) return fail(report, `${response.status} at ${url}`);
    const body: unknown = await response.json();
    // A body that is no record becomes an empty one, so it fails as missing its fields instead of
    // throwing on access.
    const fields = isRecord(body) ? body : {};
    const authorization_endpoint = textOf(fields.authorization_endpoint);
    const token_endpoint = textOf(fields.token_endpoint);
    if (!authorization_endpoint || !token_endpoint) {
      return fail(report, `Invalid metadata at ${url} (missing required fields)`);
    }
    report?.(`  ✓ Found OAuth metadata at ${url}`);
    const { token_endpoint_auth_methods_supported: methods } = fields;
    // Only these fields are passed on. A list of methods that is missing or malformed becomes
    // undefined, which registration takes as the server not saying what it supports.
    return {
      authorization_endpoint,
      token_endpoint,
      registration_endpoint: textOf(fields.registration_endpoint),
      token_endpoint_auth_methods_supported: Array.isArray(methods) ? methods.map(String) : undefined,
    };
  } catch (error) {
    return fail(report, `Error fetching ${url}: ${messageOf(error)}`);
  }
}
