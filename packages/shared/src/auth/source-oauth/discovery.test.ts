/*
 * Checks how a sign-in at an MCP server finds its authorization server, registers a client and
 * asks for tokens, and which addresses a server may name on the way. Tests that need a network
 * call `serve` first, which replaces the global `fetch` until the hook after each test restores
 * it. The fake token endpoint returns the requested resource as the access token, so a test can
 * read from the token what was asked for.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isUrlSafeToFetch, mayBeNamedBy } from './discovery-addresses.ts';
import { discoverOAuthMetadata } from './discovery.ts';
import { exchangeMcpOAuth, prepareMcpOAuth, refreshMcpTokens, requireMetadata } from './mcp.ts';

const MCP = 'https://mcp.example/mcp';
const metadata = {
  authorization_endpoint: 'https://login.example/authorize',
  token_endpoint: 'https://login.example/token',
  registration_endpoint: 'https://login.example/register',
};

/** A server that takes only POST and names its authorization server in its refusal. */
function serve(issuer: string, registration = 201, client = {}, resource = MCP) {
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: string, { method, body }: RequestInit) => {
    asked.push(url);
    const headers = { 'www-authenticate': 'Bearer realm="a", resource_metadata="https://mcp.example/resource"' };
    if (url === MCP) return new Response(null, { status: method === 'POST' ? 401 : 405, headers });
    if (url.endsWith('/resource')) return Response.json({ resource, authorization_servers: [issuer] });
    if (url === `${issuer}/.well-known/openid-configuration`) return Response.json(metadata);
    if (url.endsWith('/token')) {
      return Response.json({ access_token: new URLSearchParams(String(body)).get('resource') ?? 'for anything' });
    }
    if (url.endsWith('/register'))
      return Response.json({ client_id: 'registered', ...client }, { status: registration });
    return new Response(null, { status: 404 });
  });
  return asked;
}

afterEach(() => void vi.unstubAllGlobals());

test.each([
  [201, 'registered'],
  [403, 'velto-agent'],
  [500, 'McpClientRegistrationError'],
])('a discovered server that answers a registration with %i', async (status, outcome) => {
  serve('https://login.example/tenant', status);
  const prepared = prepareMcpOAuth(MCP, { callbackPort: 1 });
  // A 403 leads to the built-in client id, a 500 fails the sign-in. The error becomes its name, so
  // that one column can hold either outcome.
  expect(await prepared.then(({ clientId }) => clientId).catch((error: Error) => error.name)).toBe(outcome);
});

test.each([
  [{ client_secret: 's' }, 'client_secret_basic'],
  [{ client_secret: 's', token_endpoint_auth_method: 'client_secret_post' }, 'client_secret_post'],
  [{ client_secret: 's', token_endpoint_auth_method: 'none' }, undefined],
])('a server that nobody asked for a secret gives %j', async (client, clientAuthMethod) => {
  serve('https://login.example/tenant', 201, client);
  const flow = await prepareMcpOAuth(MCP, { callbackPort: 1 });
  // In the last row both are undefined: with the method `none` the secret is dropped as well.
  expect([flow.clientSecret, flow.clientAuthMethod]).toEqual([clientAuthMethod && 's', clientAuthMethod]);
});

// The bare origin covers `/mcp`, but `/m` does not: folders are compared with a closing slash, and
// `/mcp/` doesn't start with `/m/`.
test.each([
  [MCP, MCP],
  ['https://mcp.example', 'https://mcp.example'],
  ['https://mcp.example/m', null],
  ['https://bank.example/mcp', null],
])('a server that calls itself %s asks for tokens for %s', async (named, resource) => {
  serve('https://login.example/tenant', 201, {}, named);
  const { authUrl, ...flow } = await prepareMcpOAuth(MCP, { callbackPort: 1 });
  expect(new URL(authUrl).searchParams.get('resource')).toBe(resource);
  const renewed = await refreshMcpTokens(await requireMetadata(MCP), 'earlier', flow);
  const given = [await exchangeMcpOAuth({ ...flow, code: 'c' }), renewed];
  // For a null resource the parameter has to be absent from both requests, since an empty one
  // would come back as an empty token.
  expect(given).toMatchObject([resource, resource].map((token) => ({ accessToken: token ?? 'for anything' })));
});

test('a server in the own network may name its own machine, and only that', () => {
  const named = ['http://localhost:9000', 'http://127.0.0.1', 'http://192.168.1.5', 'https://login.example'];
  const allowed = (mcpUrl: string) => named.filter((address) => mayBeNamedBy(mcpUrl, address).safe);
  // Loopback names count as one machine whatever the port, while the address in the local network
  // is another one and stays refused.
  expect(allowed('http://127.0.0.1:3000/mcp')).toEqual([named[0], named[1], named[3]]);
  expect(allowed('http://192.168.1.5/mcp')).toEqual([named[2], named[3]]);
  expect(allowed(MCP)).toEqual([named[3]]);
});

test("a server can't send the search into the user's network", async () => {
  const asked = serve('https://192.168.1.1');
  expect(await discoverOAuthMetadata(MCP)).toBeNull();
  // Requests to the MCP server itself are expected; none may go to the private address that it
  // named.
  expect(asked.filter((url) => !url.startsWith('https://mcp.example/'))).toEqual([]);
});

test('private addresses are told from public ones', () => {
  const refused = ['10.0.0.5', '172.16.0.1', '172.31.255.255', '169.254.169.254', '0x7f.2', '0.0.0.0', '[::1]'];
  const accepted = ['172.32.0.1', '11.0.0.1', '10.example.com'];
  expect([...refused, ...accepted].filter((host) => isUrlSafeToFetch(`https://${host}`).safe)).toEqual(accepted);
});
