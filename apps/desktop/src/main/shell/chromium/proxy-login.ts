import { unescape } from 'node:querystring';
import type { ProxyRules } from '../types.ts';
import type { Target } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';
import type { PausedRequest } from './request-guard.ts';

interface AuthChallenge {
  source?: string;
  origin: string;
}

/** The browser takes no name and password in its flag, where every process on the machine could read them. */
export const withoutLogin = (address: string): string => address.replace(/^(\w+:\/\/)?.*@/, '$1');

const withLogin = (proxy: ProxyRules | null): URL[] =>
  [proxy?.httpProxy, proxy?.httpsProxy]
    .flatMap((address) => URL.parse(address ?? '') ?? [])
    .filter((url) => url.username);

/** Only the proxy itself gets its password; a site that asks for one is left to the user. */
export function answerChallenge({ source, origin }: AuthChallenge, proxy: ProxyRules | null) {
  const asker = source === 'Proxy' ? withLogin(proxy).find((url) => url.origin === origin) : undefined;
  if (!asker) return { response: 'Default' };
  return { response: 'ProvideCredentials', username: unescape(asker.username), password: unescape(asker.password) };
}

/** Signs one page in at the proxy. The browser tells of challenges only while it also stops at every request. */
export class ProxyLogin {
  readonly #target: Target;
  readonly #proxy: ProxyRules | null;
  /** A request that asks again was refused the password, and would be for ever. */
  readonly #answered = new Set<unknown>();
  readonly #knocks = new Map<string, Promise<unknown>>();
  #isWatching = false;

  /** Undefined where no proxy has a password. */
  static of(target: Target, proxy: ProxyRules | null): ProxyLogin | undefined {
    return withLogin(proxy).length > 0 ? new ProxyLogin(target, proxy) : undefined;
  }

  private constructor(target: Target, proxy: ProxyRules | null) {
    this.#target = target;
    this.#proxy = proxy;
  }

  /** For a page whose requests nobody else stops at. Part of the set-up burst of a new target. */
  watch(): void {
    this.#isWatching = true;
    this.#send('Fetch.enable', { handleAuthRequests: true });
  }

  /** Whether the event was one of its own. */
  take({ method, params }: CdpEvent): boolean {
    const { requestId, authChallenge } = params;
    if (method === 'Fetch.requestPaused' && !this.#isWatching)
      return this.#holdPicture(params as unknown as PausedRequest);
    if (method === 'Fetch.requestPaused') this.#send('Fetch.continueRequest', { requestId });
    if (method === 'Fetch.authRequired') {
      const proxy = this.#answered.has(requestId) ? null : this.#proxy;
      this.#answered.add(requestId);
      const answer = answerChallenge(authChallenge as AuthChallenge, proxy);
      // No site may put a question for a password into a window of ours.
      const authChallengeResponse = this.#isWatching || answer.username ? answer : { response: 'CancelAuth' };
      this.#send('Fetch.continueWithAuth', { requestId, authChallengeResponse });
    }
    return method.startsWith('Fetch.');
  }

  /** For another site's picture the browser gives up instead of asking, so a request that does ask goes first. */
  #holdPicture({ requestId, resourceType, request }: PausedRequest): boolean {
    const origin = URL.parse(request.url)?.origin;
    if (resourceType !== 'Image' || !origin?.startsWith('https:')) return false;
    const options = `{ method: 'HEAD', mode: 'no-cors', credentials: 'include', signal: AbortSignal.timeout(10000) }`;
    const expression = `fetch(${JSON.stringify(origin)}, ${options})`;
    const knock =
      this.#knocks.get(origin) ??
      this.#target.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => {});
    this.#knocks.set(origin, knock);
    void knock.then(() => this.#send('Fetch.continueRequest', { requestId }));
    return true;
  }

  /** A request whose page went away meanwhile needs no answer. */
  #send(method: string, params: object): void {
    this.#target.send(method, params).catch(() => {});
  }
}
