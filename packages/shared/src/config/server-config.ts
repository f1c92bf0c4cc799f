import { isRecord } from '../utils/is-record.ts';
import { deleteServerToken, readServerToken } from './secrets/tokens.ts';
import { readStoredConfig, updateStoredConfig } from './storage.ts';
import type { ServerConfig } from './types.ts';

export const DEFAULT_SERVER_CONFIG: ServerConfig = { enabled: false, port: 9100 };

export function getServerConfig(): ServerConfig {
  const record: unknown = readStoredConfig()?.serverConfig;
  const stored: ServerConfig = { ...DEFAULT_SERVER_CONFIG, ...(isRecord(record) && record) };
  // Nobody can listen on any other, and the application would not start to let the user change it.
  if (!Number.isInteger(stored.port) || stored.port < 0 || stored.port > 65_535)
    stored.port = DEFAULT_SERVER_CONFIG.port;
  const token = stored.token || readServerToken();
  return token ? { ...stored, token } : stored;
}

/** Replaces the whole record: without a token, the stored one is gone too. */
export function setServerConfig(config: ServerConfig): void {
  const saved = updateStoredConfig((stored) => (stored.serverConfig = config));
  if (saved && !config.token) deleteServerToken();
}
