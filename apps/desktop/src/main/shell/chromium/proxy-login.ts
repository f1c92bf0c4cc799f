import { unescape } from 'node:querystring';
import type { ProxyRules } from '../types.ts';

export interface AuthChallenge {
  source?: string;
  origin: string;
}

/** The browser takes no name and password in its flag, where every process on the machine could read them. */
export const withoutLogin = (address: string): string => address.replace(/^(\w+:\/\/)?.*@/, '$1');

const withLogin = (proxy: ProxyRules | null): URL[] =>
  [proxy?.httpProxy, proxy?.httpsProxy].flatMap((address) => URL.parse(address ?? '') ?? []).filter((url) => url.username);

export const needsLogin = (proxy: ProxyRules | null): boolean => withLogin(proxy).length > 0;

/** Only the proxy itself gets its password; a site that asks for one is left to the user. */
export function answerChallenge({ source, origin }: AuthChallenge, proxy: ProxyRules | null) {
  const asker = source === 'Proxy' ? withLogin(proxy).find((url) => url.origin === origin) : undefined;
  if (!asker) return { response: 'Default' };
  return { response: 'ProvideCredentials', username: unescape(asker.username), password: unescape(asker.password) };
}
