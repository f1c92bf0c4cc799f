import type { LlmConnection } from './llm-connections.ts';
import type { StoredConfig } from '../types.ts';

/** A stored connection before the migrations: its provider type may be one that no longer exists. */
export type LegacyConnection = Omit<LlmConnection, 'providerType'> & { providerType: string; codexPath?: string };

/** `config.json` as older versions wrote it. */
export interface LegacyConfig extends Omit<StoredConfig, 'llmConnections'> {
  llmConnections?: LegacyConnection[];
  /** The one way of signing in, from before there were connections. */
  authType?: string;
  anthropicBaseUrl?: string;
  customModel?: string;
  model?: string;
  /** Default model by provider. */
  modelDefaults?: Record<string, string | undefined>;
  openaiVariant?: string;
}
