/*
 * Reads and saves the network proxy settings and works out the addresses that requests and child
 * processes use. Addresses are in the stored configuration, and their passwords are kept apart and
 * put back on reading. The addresses in use are first passed through the SOCKS bridges, which
 * `prepareProxies` opens, so it has to finish before a SOCKS proxy can serve.
 */
import { isRecord } from '../utils/is-record.ts';
import { LOOPBACK_HOSTS, type ProxyAddresses } from '../utils/network/proxy-choice.ts';
import { PROXY_ADDRESSES, withoutProxyPassword } from './secrets/proxy-password.ts';
import { deleteProxyPassword, withProxyPassword } from './secrets/tokens.ts';
import { openSocksBridges, throughBridge } from './socks-bridge.ts';
import { readStoredConfig, updateStoredConfig } from './storage.ts';
import type { NetworkProxySettings } from './types.ts';

export function getNetworkProxySettings(): NetworkProxySettings | undefined {
  const stored: unknown = readStoredConfig()?.networkProxy;
  if (!isRecord(stored)) return undefined;
  // Normalised on reading too, as the stored record may hold values of other types or blank texts.
  const settings = normalizeNetworkProxySettings(stored);
  for (const key of PROXY_ADDRESSES) {
    if (settings[key]) settings[key] = withProxyPassword(key, settings[key]);
  }
  return settings;
}

export function setNetworkProxySettings(settings: NetworkProxySettings): void {
  const { enabled, ...texts } = normalizeNetworkProxySettings(settings);
  updateStoredConfig((config) => {
    // Settings that are off but still have an address are kept, so the proxy can be switched on
    // again without typing it anew. Only settings that are off and empty remove the entry.
    if (enabled || Object.keys(texts).length > 0) config.networkProxy = { enabled, ...texts };
    else delete config.networkProxy;
  });
  for (const key of PROXY_ADDRESSES) {
    const address = texts[key] ?? '';
    // An address that stays the same without its password has none, so a password saved earlier
    // for it must go. A missing address counts as empty and clears its password too.
    if (withoutProxyPassword(address) === address) deleteProxyPassword(key);
  }
}

/** The web proxies that requests go through now; a SOCKS proxy has one of ours before it. */
export function getUsedProxies(): ProxyAddresses | undefined {
  const { enabled, httpProxy, httpsProxy, noProxy } = getNetworkProxySettings() ?? {};
  return enabled ? { httpProxy: throughBridge(httpProxy), httpsProxy: throughBridge(httpsProxy), noProxy } : undefined;
}

/** Before that, nothing but a browser gets past a SOCKS proxy. */
export async function prepareProxies(): Promise<void> {
  const { enabled, httpProxy, httpsProxy } = getNetworkProxySettings() ?? {};
  if (enabled) await openSocksBridges(httpProxy, httpsProxy);
}

/** What child processes find in their environment to go through the proxy. */
export function getProxyEnvVars(): Record<string, string> {
  const proxies = getUsedProxies();
  if (!proxies) return {};
  const { httpProxy, httpsProxy, noProxy } = proxies;
  // The loopback hosts are listed only when there is a proxy to bypass. Empty parts are filtered
  // out, so the list has no stray comma.
  const direct = [(httpProxy || httpsProxy) && LOOPBACK_HOSTS, noProxy].filter(Boolean).join(',');
  const variables = { HTTP_PROXY: httpProxy, HTTPS_PROXY: httpsProxy, NO_PROXY: direct };
  // Programs differ in the case they look for.
  const both = Object.entries(variables).flatMap(([name, value]) => [
    [name, value],
    [name.toLowerCase(), value],
  ]);
  // Unset values are left out, so no variable is passed on empty.
  return Object.fromEntries(both.filter(([, value]) => value));
}

const TEXTS = ['httpProxy', 'httpsProxy', 'noProxy'] as const;

/**
 * Only a literal `true` enables the proxy; the text "true" does not. Texts are trimmed, and a
 * blank or non-string one is left out, so callers can take a present key as a real value.
 */
export function normalizeNetworkProxySettings(settings: object): NetworkProxySettings {
  const record = settings as Record<string, unknown>;
  const normalized: NetworkProxySettings = { enabled: record.enabled === true };
  for (const key of TEXTS) {
    const value = record[key];
    if (typeof value === 'string' && value.trim()) normalized[key] = value.trim();
  }
  return normalized;
}
