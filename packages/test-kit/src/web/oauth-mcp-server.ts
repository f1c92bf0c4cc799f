/*
 * Serves MCP tools at `/mcp` to callers with a current access token and sends other requests to
 * the sign-in. A client registers, has the user agree at `/authorize`, trades the code at `/token`
 * and then calls `/mcp`. `Authority` keeps the clients, codes and tokens of one started server,
 * and `answerSignIn` turns HTTP requests into calls on it. The tools are set up anew for a request
 * but share one list of issues, so a change outlives the request that made it.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { z } from 'zod';

type Fields = Record<string, string>;
/**
 * The headers are added after the content type, as for the address of a redirect.
 */
type Reply = [status: number, body: unknown, headers?: Fields];

interface OAuthMcpServerOptions {
  /** Further tools, beside `list_issues` and `create_issue`. */
  addTools?(server: McpServer): void;
  /** It gives each client a secret, and accepts it in this way only. */
  clientAuthMethod?: 'client_secret_basic' | 'client_secret_post';
}

/** An issue tracker that speaks MCP on loopback, behind OAuth with discovery, registration and PKCE. */
export interface OAuthMcpServer {
  /** The `url` of a source. */
  url: string;
  /** The titles that `list_issues` reads and `create_issue` adds to. */
  issues: string[];
  /** The `grant_type` of every request for tokens. */
  grants: string[];
  /** Every token ever given out, for looking whether one has leaked. */
  secrets: string[];
  /** Seconds that new tokens are said to last. */
  lifetime: number;
  /** Awaited before a request for tokens is answered. */
  beforeTokens?: () => Promise<unknown>;
  /** The user agrees on the consent page; gives the address that the browser is sent back to. */
  consent(authUrl: string): Promise<URL>;
  /** The access tokens given out so far stop working, earlier than they said. */
  expireAccessTokens(): void;
  /** No token given out so far works any longer. */
  revokeAll(): void;
  close(): Promise<void>;
}

/** As strict as real ones: a code and a refresh token work once, and only for the client that got them. */
class Authority {
  /**
   * Grows and is not cleared when tokens expire or are revoked. The started server hands out this
   * same array.
   */
  readonly secrets: string[] = [];
  /**
   * Being in the set is what makes a token work. No time is kept, so `expires_in` is just what the
   * client is told.
   */
  readonly accessTokens = new Set<string>();
  /**
   * Maps a token to the client that got it.
   */
  readonly refreshTokens = new Map<string, string>();
  readonly #redirects = new Map<string, string[]>();
  /**
   * Keeps the whole query of `/authorize` by code, for comparison when the code is traded.
   */
  readonly #codes = new Map<string, Fields>();
  readonly #clientSecrets = new Map<string, string>();
  readonly #authMethod: string;

  constructor({ clientAuthMethod }: OAuthMcpServerOptions) {
    this.#authMethod = clientAuthMethod ?? 'none';
  }

  get metadata() {
    // Spread into the discovery document; without client secrets it adds nothing.
    return this.#authMethod === 'none' ? {} : { token_endpoint_auth_methods_supported: [this.#authMethod] };
  }

  register({ redirect_uris, token_endpoint_auth_method }: Fields & { redirect_uris: string[] }): Reply {
    // The client has to name the method itself: leaving it out is refused too, even where the
    // method is `none`.
    if (token_endpoint_auth_method !== this.#authMethod) return [400, { error: 'invalid_client_metadata' }];
    const client_id = randomUUID();
    this.#redirects.set(client_id, redirect_uris);
    if (this.#authMethod === 'none') return [201, { client_id, redirect_uris }];
    // The slash tests the encoding: in a Basic header it has to be sent as `client%2F`, and a
    // client that skips this step is turned away by `isClient`.
    const client_secret = `client/${randomUUID()}`;
    this.#clientSecrets.set(client_id, client_secret);
    this.secrets.push(client_secret);
    return [201, { client_id, client_secret, redirect_uris, token_endpoint_auth_method }];
  }

  /** Takes a secret in exactly one place, as the standard says. */
  isClient({ client_id = '', client_secret }: Fields, authorization = ''): boolean {
    const secret = this.#clientSecrets.get(client_id);
    const pair = [client_id, secret ?? ''].map(encodeURIComponent).join(':');
    const isBasic = this.#authMethod === 'client_secret_basic';
    // With `client_secret_basic` the header must match and the form must hold no secret. With
    // `client_secret_post` the form holds it and the header must be absent. With `none` both must
    // be absent.
    const header = isBasic ? `Basic ${Buffer.from(pair).toString('base64')}` : '';
    return authorization === header && client_secret === (isBasic ? undefined : secret);
  }

  authorize(query: Fields): Reply {
    const { client_id = '', redirect_uri = '', state = '' } = query;
    // The address has to equal a registered one to the letter. Otherwise the answer is a plain
    // 400, so no code is sent to an address that the client did not register.
    if (!this.#redirects.get(client_id)?.includes(redirect_uri)) return [400, { error: 'invalid_client' }];
    const code = randomUUID();
    this.#codes.set(code, query);
    // `state` goes back unchanged, so the client can tell that the answer belongs to its own
    // request.
    return [302, {}, { location: `${redirect_uri}?${new URLSearchParams({ code, state })}` }];
  }

  issue(form: Fields, expires_in: number): Reply {
    // Whatever is not `refresh_token` is treated as trading a code. Both checks also spend what
    // they check, so this runs once per request.
    const isValid = form.grant_type === 'refresh_token' ? this.#spendRefreshToken(form) : this.#spendCode(form);
    if (!isValid) return [400, { error: 'invalid_grant' }];
    const tokens = { access_token: `access-${randomUUID()}`, refresh_token: `refresh-${randomUUID()}` };
    this.accessTokens.add(tokens.access_token);
    // The refresh token is bound to its client, which `#spendRefreshToken` compares later.
    this.refreshTokens.set(tokens.refresh_token, form.client_id!);
    this.secrets.push(...Object.values(tokens));
    return [200, { ...tokens, token_type: 'Bearer', expires_in }];
  }

  #spendRefreshToken({ refresh_token = '', client_id }: Fields): boolean {
    // The owner is compared first, so another client's attempt leaves the token usable for its
    // owner. For an unknown token without a `client_id`, both sides are undefined and equal, but
    // `delete` then gives false.
    return this.refreshTokens.get(refresh_token) === client_id && this.refreshTokens.delete(refresh_token);
  }

  #spendCode({ code = '', code_verifier = '', client_id, redirect_uri }: Fields): boolean {
    const asked = this.#codes.get(code);
    // Removed before the comparison, so that a failed attempt uses up the code as well.
    this.#codes.delete(code);
    // PKCE: the client sent this hash with `/authorize` and now shows the text it was made from,
    // which proves that the same client is asking.
    const challenge = createHash('sha256').update(code_verifier).digest('base64url');
    return asked?.code_challenge === challenge && asked.client_id === client_id && asked.redirect_uri === redirect_uri;
  }
}

function createTracker(issues: string[]): McpServer {
  const server = new McpServer({ name: 'tracker', version: '1.0.0' });
  const say = (answer: string) => ({ content: [{ type: 'text' as const, text: answer }] });
  server.registerTool('list_issues', { description: 'Lists the open issues' }, () => say(issues.join('\n')));
  // `push` gives the new length, which serves as the issue's number: with one title in the list,
  // the next is "Created issue 2".
  server.registerTool(
    'create_issue',
    { description: 'Opens an issue', inputSchema: { title: z.string() } },
    ({ title }) => say(`Created issue ${issues.push(title)}`),
  );
  return server;
}

async function answerSignIn(
  request: IncomingMessage,
  url: URL,
  authority: Authority,
  server: OAuthMcpServer,
): Promise<Reply> {
  const { origin, pathname, searchParams } = url;
  switch (pathname) {
    case '/.well-known/oauth-authorization-server': {
      const endpoints = { authorization_endpoint: `${origin}/authorize`, token_endpoint: `${origin}/token` };
      return [
        200,
        { issuer: origin, ...endpoints, registration_endpoint: `${origin}/register`, ...authority.metadata },
      ];
    }
    case '/register':
      return authority.register(JSON.parse(await text(request)));
    case '/authorize':
      return authority.authorize(Object.fromEntries(searchParams));
    case '/token': {
      const form = Object.fromEntries(new URLSearchParams(await text(request)));
      // Noted before the client is checked, so refused requests are in `grants` too.
      server.grants.push(form.grant_type ?? '');
      // A test can hold the answer here. The checks come afterwards, so tokens revoked during the
      // wait are refused.
      await server.beforeTokens?.();
      if (!authority.isClient(form, request.headers.authorization)) return [401, { error: 'invalid_client' }];
      return authority.issue(form, server.lifetime);
    }
    // Reached when the token is missing or no longer known, since `respond` keeps requests with a
    // current one. The 401 tells the client to renew its token or sign in.
    case '/mcp':
      return [401, { error: 'invalid_token' }, { 'www-authenticate': 'Bearer error="invalid_token"' }];
    default:
      return [404, { error: 'not_found' }];
  }
}

export async function startOAuthMcpServer(options: OAuthMcpServerOptions = {}): Promise<OAuthMcpServer> {
  const authority = new Authority(options);
  const http = createServer((request, response) => void respond(request, response).catch(() => response.destroy()));
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve));
  const server: OAuthMcpServer = {
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`,
    issues: ['The start is slow'],
    grants: [],
    secrets: authority.secrets,
    lifetime: 3600,
    // The redirect is not followed, because its address is the result. A refusal has no
    // `location`, which makes `new URL` throw.
    consent: async (authUrl) => new URL((await fetch(authUrl, { redirect: 'manual' })).headers.get('location')!),
    // Refresh tokens stay, so the client can get a new access token without the user.
    expireAccessTokens: () => authority.accessTokens.clear(),
    // Registered clients stay known, so they can sign in again without registering.
    revokeAll() {
      authority.accessTokens.clear();
      authority.refreshTokens.clear();
    },
    close: () =>
      new Promise((resolve) => {
        http.close(() => resolve());
        http.closeAllConnections();
      }),
  };

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? '/', server.url);
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    // A stale token at `/mcp` takes this way too and ends in the 401 of `answerSignIn`.
    if (url.pathname !== '/mcp' || !authority.accessTokens.has(token)) {
      const [status, body, headers] = await answerSignIn(request, url, authority, server);
      response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body));
      return;
    }
    const tracker = createTracker(server.issues);
    options.addTools?.(tracker);
    // Without a session id generator the transport keeps no session, which fits a tracker that
    // lives for one request.
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    // Set before the request is handled, so the tracker is closed even if the client leaves
    // halfway.
    response.on('close', () => void tracker.close());
    await tracker.connect(transport);
    await transport.handleRequest(request, response);
  }

  return server;
}
