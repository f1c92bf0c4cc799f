import { randomBytes } from 'node:crypto';
import { validateTokenEntropy } from '@velto/server-core/bootstrap/index';
import type { ServerConfig } from '@velto/shared/config/types';

export interface ServerSettings {
  /** Other machines may connect. */
  enabled: boolean;
  host: string;
  port: number;
  token: string;
  tlsFiles?: { cert: string; key: string };
  /** Others can connect, and what they send is readable on the way. */
  isInsecureBind: boolean;
  /** Why other machines can't connect, although the user wants them to. */
  problem?: string;
}

const newToken = () => randomBytes(32).toString('hex');

/** For this machine's own windows only. */
export const ownServerSettings = (problem?: string): ServerSettings => ({
  enabled: false,
  host: '127.0.0.1',
  port: 0,
  token: newToken(),
  isInsecureBind: false,
  problem,
});

/** How the host's own server runs with the saved configuration. */
export function decideServerSettings(config: ServerConfig): ServerSettings {
  if (!config.enabled) return ownServerSettings();
  const token = config.token || newToken();
  const { ok, error } = validateTokenEntropy(token);
  if (!ok) return ownServerSettings(error);
  const { tlsCertPath: cert, tlsKeyPath: key } = config;
  const tlsFiles = cert && key ? { cert, key } : undefined;
  return { enabled: true, host: '0.0.0.0', port: config.port, token, tlsFiles, isInsecureBind: !tlsFiles };
}

export interface RunningServer extends Pick<
  ServerSettings,
  'enabled' | 'host' | 'token' | 'isInsecureBind' | 'problem'
> {
  port: number;
  tls: boolean;
}

/** With server mode off on both sides nothing can differ: the port is then the system's choice. */
export function needsRestart(saved: ServerConfig, running: RunningServer): boolean {
  if (saved.enabled !== running.enabled) return true;
  if (!saved.enabled) return false;
  const hasTls = Boolean(saved.tlsCertPath && saved.tlsKeyPath);
  return saved.port !== running.port || hasTls !== running.tls || (saved.token ?? '') !== running.token;
}
