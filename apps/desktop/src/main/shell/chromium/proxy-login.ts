import { unescape } from 'node:querystring';
import type { ProxyRules } from '../types.ts';
import type { Target } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';

export interface AuthChallenge {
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

/** Signs one pane in at the proxy. The browser tells of challenges only while it also stops at every request. */
export class ProxyLogin {
  readonly #target: Target;
  readonly #proxy: ProxyRules | null;
  /** A request that asks again was refused the password, and would be for ever. */
  readonly #answered = new Set<unknown>();

  /** Part of the set-up burst of a new target; undefined where no proxy has a password. */
  static watch(target: Target, proxy: ProxyRules | null): ProxyLogin | undefined {
    return withLogin(proxy).length > 0 ? new ProxyLogin(target, proxy) : undefined;
  }

  private constructor(target: Target, proxy: ProxyRules | null) {
    this.#target = target;
    this.#proxy = proxy;
    this.#send('Fetch.enable', { handleAuthRequests: true });
  }

  /** Whether the event was one of its own. */
  take({ method, params }: CdpEvent): boolean {
    const { requestId, authChallenge } = params;
    if (method === 'Fetch.requestPaused') this.#send('Fetch.continueRequest', { requestId });
    if (method === 'Fetch.authRequired') {
      const proxy = this.#answered.has(requestId) ? null : this.#proxy;
      this.#answered.add(requestId);
      const authChallengeResponse = answerChallenge(authChallenge as AuthChallenge, proxy);
      this.#send('Fetch.continueWithAuth', { requestId, authChallengeResponse });
    }
    return method.startsWith('Fetch.');
  }

  /** A request whose page went away meanwhile needs no answer. */
  #send(method: string, params: object): void {
    this.#target.send(method, params).catch(() => {});
  }
}
