import { isDeepStrictEqual } from 'node:util';
import { getCredentialManager } from '../../credentials/manager.ts';
import type { CredentialId } from '../../credentials/types.ts';
import { serverOf } from '../../utils/network/server-of.ts';
import { PROXY_ADDRESSES, withoutProxyPassword, type ProxyAddressKey } from './proxy-password.ts';
import type { StoredConfig, Workspace } from '../types.ts';

const SERVER_TOKEN: CredentialId = { type: 'source_bearer', workspaceId: '@app', sourceId: '@embedded-server' };

const remoteToken = (workspaceId: string): CredentialId => ({
  type: 'source_bearer',
  workspaceId,
  sourceId: '@remote-server',
});

/** Anything may stand in a file that was written by hand. */
const serversOf = ({ url }: { url: unknown }) => [serverOf(String(url))];

/** The whole address is kept, so that its password goes to no other host that is written into the file. */
const proxyLogin = (key: ProxyAddressKey): CredentialId => ({
  type: 'source_basic',
  workspaceId: '@app',
  sourceId: `@${key}`,
});

/**
 * Gives the configuration as it may stand in a file: its tokens go to the credential store first, so that a failure
 * there loses none. An absent token says nothing about the stored one.
 */
export function moveTokensToStore(config: StoredConfig): StoredConfig {
  const { serverConfig } = config;
  if (!serverConfig?.token && !config.workspaces.some((entry) => entry.remoteServer?.token)) return config;
  const workspaces = config.workspaces.map((entry) => {
    if (!entry.remoteServer?.token) return entry;
    const { token, ...remoteServer } = entry.remoteServer;
    storeToken(remoteToken(entry.id), token, serversOf(remoteServer));
    return { ...entry, remoteServer } as Workspace;
  });
  if (!serverConfig?.token) return { ...config, workspaces };
  const { token, ...server } = serverConfig;
  storeToken(SERVER_TOKEN, token);
  return { ...config, workspaces, serverConfig: server };
}

/** Like the tokens: the file keeps each address with its user's name only. */
export function moveProxyPasswordsToStore(config: StoredConfig): StoredConfig {
  let { networkProxy } = config;
  for (const key of PROXY_ADDRESSES) {
    const address: unknown = networkProxy?.[key];
    if (!networkProxy || typeof address !== 'string' || withoutProxyPassword(address) === address) continue;
    storeToken(proxyLogin(key), address.trim());
    networkProxy = { ...networkProxy, [key]: withoutProxyPassword(address) };
  }
  return networkProxy === config.networkProxy ? config : { ...config, networkProxy };
}

export function withProxyPassword(key: ProxyAddressKey, address: string): string {
  const whole = address.includes('@') && readToken(proxyLogin(key));
  return whole && withoutProxyPassword(whole) === address ? whole : address;
}

export function deleteProxyPassword(key: ProxyAddressKey): void {
  if (readToken(proxyLogin(key))) getCredentialManager().deleteSync(proxyLogin(key));
}

/**
 * The entry as callers use it: with the token that its file must not hold, unless that was given for another server.
 */
export function withRemoteToken(entry: Workspace): Workspace {
  const { remoteServer } = entry;
  if (!remoteServer) return entry;
  const stored = getCredentialManager().getFor(serversOf(remoteServer), remoteToken(entry.id));
  const token = remoteServer.token || (stored !== 'foreign' && stored?.value) || '';
  return { ...entry, remoteServer: { ...remoteServer, token } };
}

export function deleteRemoteToken(workspaceId: string): void {
  getCredentialManager().deleteSync(remoteToken(workspaceId));
}

export function readServerToken(): string | undefined {
  return readToken(SERVER_TOKEN);
}

export function deleteServerToken(): void {
  getCredentialManager().deleteSync(SERVER_TOKEN);
}

function readToken(id: CredentialId): string | undefined {
  return getCredentialManager().getSync(id)?.value || undefined;
}

function storeToken(id: CredentialId, value: string, servers?: string[]): void {
  const stored = getCredentialManager().getSync(id);
  if (stored?.value === value && isDeepStrictEqual(stored.servers, servers)) return;
  getCredentialManager().setSync(id, { value, ...(servers && { servers }) });
}
