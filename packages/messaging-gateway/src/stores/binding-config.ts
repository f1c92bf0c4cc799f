/*
 * Turns the stored settings of a binding, which may be partial or in an older form, into a
 * complete `BindingConfig`. The schema accepts what was stored, and `normalizeBindingConfig` lays
 * it over the platform's defaults. WhatsApp ends up with 'app' as its approval channel, whatever
 * was stored.
 */
import type { MessagingBindingAccessMode, PlatformId } from '@velto/shared/protocol/messaging';
import { z } from 'zod';

export type ResponseMode = 'streaming' | 'progress' | 'final_only';

export interface BindingConfig {
  responseMode: ResponseMode;
  /** The older form of `responseMode`. */
  streamResponses?: boolean;
  approvalChannel: 'chat' | 'app';
  showToolActivity: boolean;
  editIntervalMs: number;
  accessMode: MessagingBindingAccessMode;
  allowedSenderIds: string[];
}

/**
 * Unknown keys are kept, and a malformed `allowedSenderIds` becomes an empty list instead of
 * failing the whole entry.
 */
export const StoredBindingConfigSchema = z.looseObject({
  responseMode: z.enum(['streaming', 'progress', 'final_only']).nullish(),
  streamResponses: z.boolean().optional(),
  approvalChannel: z.enum(['chat', 'app']).nullish(),
  showToolActivity: z.boolean().optional(),
  editIntervalMs: z.number().optional(),
  accessMode: z.enum(['inherit', 'allow-list', 'open']).nullish(),
  allowedSenderIds: z.array(z.string()).catch([]).optional(),
});

export function getDefaultBindingConfig(platform: PlatformId): BindingConfig {
  return {
    responseMode: 'progress',
    approvalChannel: platform === 'whatsapp' ? 'app' : 'chat',
    showToolActivity: false,
    editIntervalMs: 1500,
    accessMode: 'inherit',
    allowedSenderIds: [],
  };
}

export function normalizeBindingConfig(
  platform: PlatformId,
  config?: z.output<typeof StoredBindingConfigSchema>,
): BindingConfig {
  const defaults = getDefaultBindingConfig(platform);
  // No config at all gives 'inherit' through the defaults, whereas a config without an access mode
  // becomes 'open' below.
  if (!config) return defaults;
  // Counts only where `responseMode` is missing and the older flag is there: `false` gives
  // 'final_only', while no flag gives 'progress'.
  const legacyMode = config.streamResponses ? 'streaming' : 'final_only';
  return {
    ...defaults,
    ...config,
    responseMode: config.responseMode ?? (config.streamResponses === undefined ? defaults.responseMode : legacyMode),
    // A binding from before there were access modes admitted everybody.
    accessMode: config.accessMode ?? 'open',
    allowedSenderIds: [...(config.allowedSenderIds ?? [])],
    approvalChannel: platform === 'whatsapp' ? 'app' : (config.approvalChannel ?? defaults.approvalChannel),
  };
}
