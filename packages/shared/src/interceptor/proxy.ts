import type { ProxyAgent } from 'undici';
import { chooseProxy } from '../utils/network/proxy-choice.ts';
import { debugLog } from './debug-log.ts';

const setting = (name: string): string => process.env[name.toLowerCase()]?.trim() || process.env[name]?.trim() || '';

export const getProxyForUrl = (address: string): string | undefined =>
  chooseProxy(address, {
    httpProxy: setting('HTTP_PROXY'),
    httpsProxy: setting('HTTPS_PROXY'),
    noProxy: setting('NO_PROXY'),
  });

/** The address without its login, fit to be shown. */
export function redactProxyUrl(proxy: string): string {
  return proxy.replace(/^([a-z0-9+.-]+:\/\/)?[^/]*@/i, '$1');
}

const agents = new Map<string, ProxyAgent>();

/** What a request needs to go through the proxy: Node's own fetch looks at the dispatcher only. */
export async function proxyOptions(url: string): Promise<{ proxy?: string; dispatcher?: ProxyAgent }> {
  const proxy = getProxyForUrl(url);
  if (!proxy) return {};
  try {
    // Loaded only here, since most people have no proxy and every agent waits for this module.
    const { ProxyAgent } = await import('undici');
    // Proxies commonly refuse tunnels to ports other than 443, so plain requests go without one.
    const agent = agents.get(proxy) ?? new ProxyAgent({ uri: proxy, proxyTunnel: false });
    agents.set(proxy, agent);
    return { proxy, dispatcher: agent };
  } catch (error) {
    debugLog(`[Proxy] Can't use ${redactProxyUrl(proxy)}:`, error);
    return { proxy };
  }
}
