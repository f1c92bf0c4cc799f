/*
 * Sends an API request and walks its redirects one loop pass at a time. Each pass moves a login
 * from the address into a header, and `init` and `url` are rebuilt before the next one.
 */
import { unescape } from 'node:querystring';
import { mergeHeaders } from './request.ts';

const MAX_REDIRECTS = 10;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

export interface ApiRequest {
  method: string;
  headers: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
}

/** `fetch` refuses an address with a login in it, and quotes that. */
function withoutLogin(url: URL): URL {
  const plain = new URL(url);
  plain.username = plain.password = '';
  return plain;
}

function withLogin(headers: Record<string, string>, { username, password }: URL): Record<string, string> {
  if (!username && !password) return headers;
  // `URL` keeps these percent-encoded, so `a%40b` has to become `a@b` before it is joined.
  const login = [username, password].map(unescape).join(':');
  return mergeHeaders({ Authorization: `Basic ${Buffer.from(login).toString('base64')}` }, headers);
}

/** Follows redirects itself: `fetch` would carry a key in a header of its own name to any other host. */
export async function sendApiRequest(address: string, request: ApiRequest): Promise<Response> {
  let url = new URL(address);
  let init = request;
  // Ten redirects are followed, which makes eleven requests at most.
  for (let count = 0; count <= MAX_REDIRECTS; count++) {
    const response = await fetch(withoutLogin(url), {
      ...init,
      headers: withLogin(init.headers, url),
      redirect: 'manual',
    });
    const location = REDIRECTS.has(response.status) && response.headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    const next = new URL(location, url);
    // 303 turns any method into GET, 301 and 302 only a POST; 307 and 308 repeat the method and
    // body.
    const becomesGet = response.status === 303 || (response.status < 303 && init.method === 'POST');
    if (becomesGet) init = { ...init, method: 'GET', body: undefined };
    // A change of scheme, host or port drops the headers for good, even if a later hop leads back.
    if (next.origin !== url.origin) init = { ...init, headers: {} };
    url = next;
  }
  throw new Error('Too many redirects');
}
