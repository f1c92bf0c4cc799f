/*
 * Converts stored proxy settings to a form without gaps and back, and checks a typed address. An
 * unset address is undefined in storage and '' in the form.
 */
import type { NetworkProxySettings } from '@velto/shared/config/types';

export type ProxyFormState = Required<NetworkProxySettings>;

/**
 * With their colons, as URL.protocol gives them.
 */
const SCHEMES = ['http:', 'https:', 'socks4:', 'socks5:'];

export const toProxyForm = (stored?: NetworkProxySettings | null): ProxyFormState => ({
  enabled: stored?.enabled ?? false,
  httpProxy: stored?.httpProxy ?? '',
  httpsProxy: stored?.httpsProxy ?? '',
  noProxy: stored?.noProxy ?? '',
});

export const toProxySettings = (form: ProxyFormState): NetworkProxySettings => ({
  enabled: form.enabled,
  httpProxy: form.httpProxy.trim() || undefined,
  httpsProxy: form.httpsProxy.trim() || undefined,
  noProxy: form.noProxy.trim() || undefined,
});

/** The key of the text that says what is wrong with an address, if anything is. */
export function findProxyError(text: string): string | undefined {
  const address = text.trim();
  if (!address) return undefined;
  if (!URL.canParse(address)) return 'settings.app.proxyErrorFormat';
  return SCHEMES.includes(new URL(address).protocol) ? undefined : 'settings.app.proxyErrorProtocol';
}
