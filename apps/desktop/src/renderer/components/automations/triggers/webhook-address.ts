import type { TriggerView } from '@velto/shared/protocol/automations';
import { isLoopbackHost } from '@velto/shared/utils/network/loopback';

export interface ListeningServer {
  running: boolean;
  tls: boolean;
  host: string;
  port: number;
}

export const isLocalOnly = (server?: ListeningServer): boolean => isLoopbackHost(server?.host);

export function webhookAddress(server: ListeningServer | undefined, workspaceId: string, triggerId: string) {
  if (!server?.running) return undefined;
  const host = server.host.includes(':') ? `[${server.host}]` : server.host;
  return `${server.tls ? 'https' : 'http'}://${host}:${server.port}/api/triggers/${workspaceId}/${triggerId}`;
}

/** As a translation key. Any web page can reach the loopback address, so a signature is required there. */
export function findDeliveryProblem({ transport, enabled, auth, hasSecret }: TriggerView, server?: ListeningServer) {
  if (transport !== 'webhook' || !enabled) return undefined;
  if (auth) return hasSecret ? undefined : 'settings.triggers.needsSecret';
  return isLocalOnly(server) ? 'settings.triggers.needsSignatureLocal' : 'settings.triggers.unsignedOnNetwork';
}
