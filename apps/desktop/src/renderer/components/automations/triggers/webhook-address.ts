/*
 * Works out where a webhook can be delivered and what would stop it. A server URL is split into
 * parts, from which the delivery address is built and the reachability judged, with undefined
 * standing for no server that takes deliveries.
 */
import type { TriggerView } from '@velto/shared/protocol/automations';
import type { ServerStatus } from '@velto/shared/protocol/host';
import { isLoopbackHost } from '@velto/shared/utils/network/loopback';

export interface ListeningServer {
  tls: boolean;
  /**
   * Without the brackets of an IPv6 address; webhookAddress puts them back.
   */
  host: string;
  port: number;
}

export function serverAt(address: string): ListeningServer {
  const { protocol, hostname, port } = new URL(address);
  const tls = protocol === 'wss:' || protocol === 'https:';
  return { tls, host: hostname.replaceAll(/[[\]]/g, ''), port: Number(port) || (tls ? 443 : 80) };
}

/** This machine's own server listens without server mode too, but takes no deliveries then. */
export const ownServer = ({ enabled, url }: Pick<ServerStatus, 'enabled' | 'url'>): ListeningServer | undefined =>
  enabled ? serverAt(url) : undefined;

export const isLocalOnly = (server?: ListeningServer): boolean => isLoopbackHost(server?.host);

export function webhookAddress(server: ListeningServer | undefined, workspaceId: string, triggerId: string) {
  if (!server) return undefined;
  // A colon in the host can only come from IPv6, so '::1' becomes '[::1]' and its colons are not
  // taken for a port.
  const host = server.host.includes(':') ? `[${server.host}]` : server.host;
  return `${server.tls ? 'https' : 'http'}://${host}:${server.port}/api/triggers/${workspaceId}/${triggerId}`;
}

/** As a translation key. Any web page can reach the loopback address, so a signature is required there. */
export function findDeliveryProblem({ transport, enabled, auth, hasSecret }: TriggerView, server?: ListeningServer) {
  // The order matters: a disabled trigger reports nothing, and an empty signature header is
  // reported before the transport is looked at, so it shows for other transports too.
  if (!enabled) return undefined;
  if (auth && !auth.header) return 'settings.triggers.unusableSignature';
  if (transport !== 'webhook') return undefined;
  // A signed webhook lacks nothing but its secret. The question of who can reach the server arises
  // just for unsigned ones.
  if (auth) return hasSecret ? undefined : 'settings.triggers.needsSecret';
  return isLocalOnly(server) ? 'settings.triggers.needsSignatureLocal' : 'settings.triggers.unsignedOnNetwork';
}
