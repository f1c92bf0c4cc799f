/*
 * Plays the authorization side of a sign-in over HTTP on loopback. A request is read whole, noted
 * in `requests`, and then answered by the next scripted answer if its path is one for tokens, or
 * else by the usual answer for that path. The unspent refresh tokens, the counter and the device
 * decision belong to one started server, and the functions it returns change that same state while
 * it runs.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

export interface AuthRequest {
  path: string;
  headers: IncomingMessage['headers'];
  /** The fields of a JSON or form-encoded body. */
  body: Record<string, string>;
}

/** Replaces the answer to the next request for tokens. */
interface ScriptedAnswer {
  /**
   * A status without a body sends `{}`, and a body without a status goes out with 200.
   */
  status?: number;
  /** Text is sent as it stands. */
  body?: unknown;
  /** Milliseconds before the answer; without a status or body, the usual one follows. */
  delay?: number;
}

export interface FakeAuthServer {
  url: string;
  requests: AuthRequest[];
  /** The settings that send the Claude, ChatGPT and Kimi sign-ins here. */
  env: Record<string, string>;
  /** For sign-ins whose addresses are fixed: requests to other hosts come here, with their path. */
  fetch: typeof fetch;
  script(...answers: ScriptedAnswer[]): void;
  /** A refresh token that this server accepts, once. */
  issueRefreshToken(): string;
  /** The user enters the code of a device sign-in, or refuses. */
  decideDevice(decision: 'approved' | 'access_denied' | 'authorization_pending'): void;
  close(): Promise<void>;
}

const TOKEN_PATHS = new Set([
  '/v1/oauth/token',
  '/oauth/token',
  '/oauth2/token',
  '/api/oauth/token',
  '/login/oauth/access_token',
]);
const DEVICE_PATHS = new Set(['/oauth2/device/code', '/api/oauth/device_authorization', '/login/device/code']);

/** An authorization server on loopback. Like real ones, it takes each refresh token once. */
export async function startFakeAuthServer(): Promise<FakeAuthServer> {
  const requests: AuthRequest[] = [];
  const scripted: ScriptedAnswer[] = [];
  // Holds the unspent tokens: issuing adds one and an exchange takes it out again.
  const refreshTokens = new Set<string>();
  let issued = 0;
  let device = 'authorization_pending';

  const issueRefreshToken = () => {
    // Tokens handed to a test and tokens from an exchange share this counter. If a test gets
    // `refresh-1`, the exchange that spends it answers with `access-2`, `refresh-2` and `id-2`.
    const token = `refresh-${++issued}`;
    refreshTokens.add(token);
    return token;
  };

  function answerTokens({ body }: AuthRequest): [status: number, answer: unknown] {
    const grant = body.grant_type ?? '';
    // Until approval, the decision itself is the error code, so a polling client sees
    // `authorization_pending` or `access_denied`. The decision stays in force for later device
    // sign-ins too.
    if (grant.endsWith('device_code') && device !== 'approved') return [400, { error: device }];
    // `delete` checks and spends in one step: it is true just once for a token, so a second use
    // gets `invalid_grant`.
    if (grant === 'refresh_token' && !refreshTokens.delete(body.refresh_token ?? '')) {
      return [400, { error: 'invalid_grant', error_description: 'Refresh token not found or invalid' }];
    }
    // Has to come before the answer is built, because it raises `issued`, which the access and id
    // tokens read.
    const refresh_token = issueRefreshToken();
    return [
      200,
      {
        access_token: `access-${issued}`,
        refresh_token,
        id_token: `id-${issued}`,
        expires_in: 3600,
        token_type: 'bearer',
        account: { uuid: 'account-1', email_address: 'user@example.com' },
        organization: { uuid: 'organization-1', name: 'Example' },
      },
    ];
  }

  function answer(request: AuthRequest): [status: number, answer: unknown] {
    if (TOKEN_PATHS.has(request.path)) return answerTokens(request);
    if (DEVICE_PATHS.has(request.path)) {
      const page = 'https://auth.example/device';
      return [
        200,
        {
          device_code: 'device-1',
          user_code: 'ABCD-1234',
          verification_uri: page,
          verification_uri_complete: page,
          interval: 1,
          expires_in: 60,
        },
      ];
    }
    // The expiry is in seconds since the epoch, half an hour ahead, while `Date.now()` counts
    // milliseconds.
    if (request.path === '/copilot_internal/v2/token') {
      const token = 'tid=1;proxy-ep=proxy.individual.githubcopilot.com;';
      return [200, { token, expires_at: Math.round(Date.now() / 1000) + 1800 }];
    }
    if (request.path === '/models') {
      const model = { id: 'claude-sonnet-5', model_picker_enabled: true, policy: { state: 'enabled' } };
      return [200, { data: [model] }];
    }
    return [404, { error: 'not_found' }];
  }

  async function respond(incoming: IncomingMessage, response: ServerResponse) {
    const request = await read(incoming);
    requests.push(request);
    // Requests for other paths leave the queue alone. The script is taken before the wait, so two
    // requests at once get two different scripts.
    const script = TOKEN_PATHS.has(request.path) ? scripted.shift() : undefined;
    if (script?.delay) await wait(script.delay);
    // With a delay alone the usual answer is worked out after the wait, so a device decision made
    // meanwhile counts.
    const isReplaced = script?.status !== undefined || script?.body !== undefined;
    const [status, body] = isReplaced ? [script.status ?? 200, script.body ?? {}] : answer(request);
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(typeof body === 'string' ? body : JSON.stringify(body));
  }

  const server = createServer((incoming, response) => {
    // A body that cannot be parsed ends here: the connection is cut instead of leaving a rejection
    // that nobody handles.
    respond(incoming, response).catch(() => response.destroy());
  });
  // Port 0 lets the system pick a free one, which is known once the server listens; the addresses
  // below depend on it.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Kept from the start, because a test may put the `fetch` below in place of the global one,
  // which would then call itself without end.
  const realFetch = globalThis.fetch;

  return {
    url,
    requests,
    env: {
      VELTO_CLAUDE_AUTH_URL: `${url}/oauth/authorize`,
      VELTO_CLAUDE_TOKEN_URL: `${url}/v1/oauth/token`,
      VELTO_CHATGPT_AUTH_URL: `${url}/oauth/authorize`,
      VELTO_CHATGPT_TOKEN_URL: `${url}/oauth/token`,
      KIMI_CODE_OAUTH_HOST: url,
    },
    fetch: (input, init) => {
      const address = new URL(input instanceof Request ? input.url : input);
      if (address.hostname === '127.0.0.1') return realFetch(input, init);
      return realFetch(`${url}${address.pathname}${address.search}`, init);
    },
    script: (...answers) => void scripted.push(...answers),
    issueRefreshToken,
    decideDevice: (decision) => {
      device = decision;
    },
    close: () =>
      new Promise((resolve) => {
        // The callback waits for open connections to end, and a client may keep idle ones alive,
        // so they are cut right after.
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function read(incoming: IncomingMessage): Promise<AuthRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk as Buffer);
  // Decoded after joining, since a character of several bytes may be split between two chunks.
  const text = Buffer.concat(chunks).toString('utf8');
  const isJson = incoming.headers['content-type']?.includes('json');
  const body = isJson
    ? (JSON.parse(text || '{}') as Record<string, string>)
    : Object.fromEntries(new URLSearchParams(text));
  // `incoming.url` has no host, so a made-up one lets `URL` parse it. The query is dropped, which
  // lets the path match the sets above exactly.
  return { path: new URL(incoming.url ?? '/', 'http://fake').pathname, headers: incoming.headers, body };
}
