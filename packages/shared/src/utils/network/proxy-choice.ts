/** One entry of a NO_PROXY list; "*" stands for every host. */
interface NoProxyRule {
  host: string;
  port?: number;
}

export interface ProxyAddresses {
  httpProxy?: string;
  httpsProxy?: string;
  /** Hosts that are reached without a proxy, in the form of NO_PROXY. */
  noProxy?: string;
}

/** For a proxy, these are itself: a model on this machine would be looked for there. Browsers don't ask one either. */
export const LOOPBACK_HOSTS = 'localhost,127.0.0.1,[::1]';

const DEFAULT_PORTS: Partial<Record<string, number>> = { 'http:': 80, 'https:': 443 };

export function parseNoProxyRules(list: string): NoProxyRule[] {
  const entries = list.toLowerCase().split(',');
  return entries.flatMap((entry) => {
    const text = entry.trim().replace(/^\*?\./, '');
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

/** The proxy that a request to this address goes through; undefined when it goes straight there. */
export function chooseProxy(address: string, proxies: ProxyAddresses): string | undefined {
  const url = URL.parse(address);
  const isSecure = url?.protocol === 'https:';
  if (!url || !(isSecure || url.protocol === 'http:')) return undefined;
  const proxy = (isSecure && proxies.httpsProxy) || proxies.httpProxy;
  const direct = parseNoProxyRules(`${LOOPBACK_HOSTS},${proxies.noProxy ?? ''}`);
  return proxy && !shouldBypassProxy(url, direct) ? proxy : undefined;
}
