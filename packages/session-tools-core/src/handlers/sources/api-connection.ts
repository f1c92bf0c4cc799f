/*
 * Tests whether an API source can be reached and, when a credential is at hand, whether the
 * service accepts it. `testApiConnection` builds the address and picks a path: with a token, one
 * request shaped by the source's auth settings; without one, a bare probe. Both reduce the answer
 * to a status code and turn it into a `ConnectionResult`. A refusal is a failure on the first
 * path, but on the second it still proves the service is there.
 */
import { errorText } from '../../response.ts';
import type { ToolApiConfig } from '../../source-config.ts';
import type { HttpRequest, SourceServices } from '../../source-services.ts';
import type { ToolSourceConfig } from '../../types.ts';
import { failed, parseFields, passed, usableToken, withoutToken, type ConnectionResult } from './connection.ts';

const TIME_LIMIT_MS = 10_000;

export async function testApiConnection(context: SourceServices, config: ToolSourceConfig) {
  const { api, isAuthenticated } = config;
  if (!api?.baseUrl) return failed('No base URL', '✗ No API base URL configured');
  // One slash is cut at the joint and one put back: a base ending in `/v1/` and the path `/me`
  // give `/v1/me`. Without a test path the base itself is asked.
  const path = api.testEndpoint?.path;
  // Joined as the source's tool joins them: without the slash a path could name another host.
  const url = path ? `${api.baseUrl.replace(/\/$/, '')}/${path.replace(/^\//, '')}` : api.baseUrl;
  // A null token, also from a credential that could not be read, leads to the plain probe; the
  // flag passed along there lets the advice tell the two situations apart.
  const token = isAuthenticated && api.authType !== 'none' ? await usableToken(context, config) : null;
  return token ? testWithToken(context, api, url, token) : testPlain(context, api, url, Boolean(isAuthenticated));
}

async function statusOf(context: SourceServices, url: string, request: HttpRequest): Promise<number> {
  const response = await context.sendApiRequest(url, request);
  // Only the status matters, so the unread body is cancelled to let go of the connection.
  await response.body?.cancel();
  return response.status;
}

const isOk = (status: number) => status >= 200 && status < 300;
const isRefusal = (status: number) => status === 401 || status === 403;

function unexpected(status: number, { testEndpoint }: ToolApiConfig, ...advice: string[]): ConnectionResult {
  // Sets neither `success` nor `error`, since the service did answer. The caller's advice shows up
  // only for a 404 without a configured test endpoint.
  if (status !== 404) return { lines: [`⚠ API returned ${status}`] };
  const hints = testEndpoint ? [`  Check if testEndpoint.path is correct: ${testEndpoint.path}`] : advice;
  return { lines: ['⚠ API returned 404 (endpoint not found)', ...hints] };
}

/** Nothing when the source has several headers and the token is no record of them. */
function credentialHeaders(api: ToolApiConfig, token: string): Record<string, string> | undefined {
  const { authType, authScheme = 'Bearer', headerName, headerNames = [] } = api;
  const fields = parseFields(token);
  // With an empty `authScheme` the text would begin with a space, which `trimStart` removes to
  // leave the bare token.
  if (authType === 'bearer' || authType === 'oauth') return { Authorization: `${authScheme} ${token}`.trimStart() };
  if (authType === 'basic') {
    // A record such as `{"username":"u"}` is encoded as `u:`, with an empty password. A token
    // without a username is taken to be encoded already.
    const pair = fields?.username && Buffer.from(`${fields.username}:${fields.password ?? ''}`).toString('base64');
    return { Authorization: `Basic ${pair || token}` };
  }
  // Empty rather than undefined, because the caller treats undefined as an error. A query
  // credential goes into the address instead.
  if (authType !== 'header') return {};
  // A plain token still works beside several header names if a single `headerName` is set too.
  if (headerNames.length === 0 || (headerName && !fields)) return { [headerName || 'X-API-Key']: token };
  // Names without a value are left out: for X and Y, a record holding only X yields one header.
  return fields && Object.fromEntries(headerNames.flatMap((name) => (fields[name] ? [[name, fields[name]]] : [])));
}

function buildRequest(
  { testEndpoint, defaultHeaders }: ToolApiConfig,
  credential: Record<string, string>,
): HttpRequest {
  const { method = 'GET', body, headers: own } = testEndpoint ?? {};
  const hasBody = body !== undefined && method !== 'GET';
  // Later layers replace earlier ones of the same spelling. The names are lowercased afterwards so
  // that two spellings of a header end up as one entry.
  const layers = { ...(hasBody && { 'Content-Type': 'application/json' }), ...defaultHeaders, ...own, ...credential };
  return {
    method,
    headers: Object.fromEntries(Object.entries(layers).map(([name, value]) => [name.toLowerCase(), value])),
    ...(hasBody && { body: typeof body === 'string' ? body : JSON.stringify(body) }),
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  };
}

async function testWithToken(context: SourceServices, api: ToolApiConfig, url: string, token: string) {
  const credential = credentialHeaders(api, token);
  if (!credential) {
    const error = `Expected JSON token like {"${api.headerNames?.[0] || 'Header'}": "value"} but got non-JSON string`;
    return failed(error, '✗ Multi-header auth requires JSON token with header values');
  }
  // For an address ending in `?v=2` and the token `a b` this adds `&api_key=a%20b`.
  const query = `${url.includes('?') ? '&' : '?'}${api.queryParam || 'api_key'}=${encodeURIComponent(token)}`;
  try {
    const status = await statusOf(context, api.authType === 'query' ? url + query : url, buildRequest(api, credential));
    if (isOk(status)) return passed('✓ API connection successful (authenticated)', `  Status: ${status}`);
    if (!isRefusal(status)) return unexpected(status, api);
    const advice = '  Re-authenticate the source to refresh credentials';
    const finding = `✗ API returned ${status} (credentials invalid or expired)`;
    // A good key may lack the right to this one address.
    return { ...failed(`Auth failed: ${status}`, finding, advice), isRefused: status === 401 };
  } catch (error) {
    // Cleaned before either use, as an error may quote the address, which can carry the token in
    // its query.
    const message = withoutToken(errorText(error), token);
    const timedOut = message.includes('abort') ? ['  Request timed out after 10 seconds'] : [];
    return failed(message, `✗ Connection failed: ${message}`, ...timedOut);
  }
}

async function testPlain(context: SourceServices, api: ToolApiConfig, url: string, isAuthenticated: boolean) {
  // One signal covers both attempts, so HEAD and the GET after it share the ten seconds.
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  const ask = (method: string) => statusOf(context, url, { method, headers: {}, signal }).catch(() => undefined);
  const method = api.testEndpoint?.method;
  let status = await ask(method ?? 'HEAD');
  // Some services reject HEAD but answer GET. A method the source configured itself is not
  // swapped.
  if (status === 405 && !method) status = await ask('GET');
  if (status === undefined) {
    const advice = '  Check if the URL is correct and the service is running';
    return failed('Connection failed', `✗ Cannot reach API endpoint (${api.baseUrl})`, advice);
  }
  if (isOk(status)) return passed(`✓ API endpoint reachable (${url})`);
  if (!isRefusal(status)) return unexpected(status, api, '  Consider adding testEndpoint configuration');
  return passed(
    `⚠ API returned ${status} (authentication required)`,
    isAuthenticated
      ? '  Source is marked authenticated but credentials could not be retrieved'
      : '  Authenticate the source to test with credentials',
  );
}
