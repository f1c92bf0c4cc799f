import type { ProxyAgent } from 'undici';
import { debugLog } from './debug-log.ts';

/** One entry of a NO_PROXY list; "*" stands for every host. */
interface NoProxyRule {
  host: string;
  port?: number;
}

const DEFAULT_PORTS: Partial<Record<string, number>> = { 'http:': 80, 'https:': 443 };

const setting = (name: string): string => process.env[name.toLowerCase()]?.trim() || process.env[name]?.trim() || '';

export function parseNoProxyRules(list: string): NoProxyRule[] {
  const entries = list.toLowerCase().split(',');
  return entries.flatMap((entry) => {
    const text = entry.trim().replace(/^\./, '');
    if (!text) return [];
    const [, bracketed, plain, port] = /^(?:\[([^\]]+)\]|(.+?))(?::(\d+))?$/.exec(text) ?? [];
    return [{ host: bracketed ?? plain ?? text, port: port ? Number(port) : undefined }];
  });
}

export function shouldBypassProxy(url: URL, rules: NoProxyRule[]): boolean {
  const hostname = url.hostname.replace(/^\[|\]$/g, '');
  const port = Number(url.port) || DEFAULT_PORTS[url.protocol];
  return rules.some((rule) => {
    if (rule.host === '*') return true;
    if (rule.port !== undefined && rule.port !== port) return false;
    return hostname === rule.host || hostname.endsWith(`.${rule.host}`);
  });
}

export function getProxyForUrl(address: string): string | undefined {
  const url = URL.parse(address);
  const isSecure = url?.protocol === 'https:';
  if (!url || !(isSecure || url.protocol === 'http:')) return undefined;
  const proxy = (isSecure && setting('HTTPS_PROXY')) || setting('HTTP_PROXY');
  return proxy && !shouldBypassProxy(url, parseNoProxyRules(setting('NO_PROXY'))) ? proxy : undefined;
}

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
