/*
 * Reads and stores the configuration of the host's own server, and reports how the running one
 * compares with it. The status joins three sources: the settings the server started with, the
 * saved ones, and the network interfaces of the machine. Saving leaves the running server alone;
 * the difference shows up as `needsRestart`.
 */
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import type { RpcServer } from '@velto/server-core/transport/types';
import { getServerConfig, setServerConfig } from '@velto/shared/config/server-config';
import type { ServerConfig } from '@velto/shared/config/types';
import type { ServerStatus } from '@velto/shared/protocol/host';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { needsRestart, type RunningServer } from '../host/server-settings.ts';

const { settings: SETTINGS } = RPC_CHANNELS;

/** The settings of the host's own server; a change counts from the next start. */
export function registerServerConfigHandlers(server: RpcServer, running: () => RunningServer): void {
  server.handle(SETTINGS.GET_SERVER_CONFIG, () => getServerConfig());
  server.handle(SETTINGS.SET_SERVER_CONFIG, (_context, config) => setServerConfig(config));
  // All three are read at each request, so the answer follows a config just saved or a network
  // just joined.
  server.handle(SETTINGS.GET_SERVER_STATUS, () => serverStatus(running(), getServerConfig(), networkInterfaces()));
}

type Interfaces = Record<string, Pick<NetworkInterfaceInfo, 'family' | 'internal' | 'address'>[] | undefined>;

/**
 * Takes its inputs as arguments and reads nothing itself, which lets the tests supply their own
 * interfaces.
 */
export function serverStatus(running: RunningServer, saved: ServerConfig, interfaces: Interfaces): ServerStatus {
  const { enabled, host, port, tls, token, isInsecureBind, problem } = running;
  return {
    running: true,
    enabled,
    host,
    port,
    tls,
    url: `${tls ? 'wss' : 'ws'}://${displayHost(host, interfaces)}:${port}`,
    token,
    needsRestart: needsRestart(saved, running),
    insecureWarning: isInsecureBind,
    problem,
  };
}

/** A server that listens everywhere is reached under an address of this machine. */
function displayHost(host: string, interfaces: Interfaces): string {
  // A specific host is already an address to connect to and stays as it is.
  if (host !== '0.0.0.0' && host !== '::') return host;
  const addresses = Object.values(interfaces).flatMap((entries) => entries ?? []);
  return addresses.find(({ family, internal }) => family === 'IPv4' && !internal)?.address ?? host;
}
