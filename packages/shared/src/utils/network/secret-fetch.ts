import { unescape } from 'node:querystring';
import { mayReceive, serverOf } from './server-of.ts';

const MAX_REDIRECTS = 10;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
/** Headers that only say who asks in what form, and from where on. */
const PUBLIC_HEADERS = ['accept', 'content-encoding', 'content-type', 'last-event-id', 'user-agent'];

interface SecretRequest extends Omit<RequestInit, 'redirect'> {
  /** Else the body is data, which follows a redirect wherever it leads. */
  isBodySecret?: boolean;
}

/** `fetch` refuses an address with a login in it, and quotes that. */
function withoutLogin(url: URL): string {
  const plain = new URL(url);
  plain.username = plain.password = '';
  return plain.href;
}

function withLogin(headers: Headers, { username, password }: URL): Headers {
  const login = [username, password].map(unescape).join(':');
  if (login !== ':' && !headers.has('authorization')) {
    headers.set('authorization', `Basic ${Buffer.from(login).toString('base64')}`);
  }
  return headers;
}

/** Follows redirects itself: `fetch` would carry a key in a header of its own name to any other server. */
export async function secretFetch(address: string, request: SecretRequest = {}, send = fetch): Promise<Response> {
  const { isBodySecret, ...init } = request;
  let url = new URL(address);
  let headers = new Headers(init.headers);
  for (let count = 0; count <= MAX_REDIRECTS; count++) {
    headers = withLogin(headers, url);
    const response = await send(withoutLogin(url), { ...init, headers, redirect: 'manual' });
    const location = REDIRECTS.has(response.status) && response.headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    const next = new URL(location, url);
    const becomesGet =
      response.status === 303 ? init.method !== 'HEAD' : response.status < 303 && init.method === 'POST';
    if (becomesGet) Object.assign(init, { method: 'GET', body: undefined });
    if (!mayReceive([next.href], [url.href])) {
      if (isBodySecret && init.body) throw new Error(`${serverOf(url.href)} leads on to ${serverOf(next.href)}`);
      headers = new Headers([...headers].filter(([name]) => PUBLIC_HEADERS.includes(name)));
    }
    url = next;
  }
  throw new Error('Too many redirects');
}

/**
 * The same for a library's own client, which calls it like `fetch`. Whoever follows redirects themselves goes on to.
 */
export const keepSecrets =
  (send: typeof fetch): typeof fetch =>
  (input, request) => {
    const isPlain = typeof input === 'string' || input instanceof URL;
    const follows = !request?.redirect || request.redirect === 'follow';
    return isPlain && follows ? secretFetch(String(input), request ?? {}, send) : send(input, request);
  };
