import {
  PLATFORM_IDS,
  type MessagingConfig,
  type MessagingPlatformConfig,
  type PlatformId,
} from '@velto/shared/protocol/messaging';
import { z } from 'zod';
import { JsonFile, type StoreOptions } from './json-file.ts';

const OwnerSchema = z.object({
  userId: z.string(),
  displayName: z.string().optional(),
  username: z.string().optional(),
  addedAt: z.number().default(0),
});

const PlatformSchema = z.looseObject({
  enabled: z.boolean().default(false),
  owners: z.array(OwnerSchema).optional(),
  accessMode: z.enum(['open', 'owner-only']).optional(),
  supergroup: z.object({ chatId: z.string(), title: z.string(), capturedAt: z.number() }).optional(),
  pairedSenderIds: z.array(z.string()).optional(),
  domain: z.enum(['lark', 'feishu']).optional(),
  selfChatMode: z.boolean().optional(),
  account: z.string().optional(),
});

const ConfigSchema = z.object({
  enabled: z.boolean().default(false),
  platforms: z.partialRecord(z.enum(PLATFORM_IDS), PlatformSchema).default({}),
});

export const DEFAULT_MESSAGING_CONFIG: MessagingConfig = { enabled: false, platforms: {} };

/** The owners went with the file. Without this, a bot that is connected again would be open to everybody. */
const LOCKED_CONFIG: MessagingConfig = {
  enabled: false,
  platforms: { telegram: { enabled: false, accessMode: 'owner-only' } },
};

export class ConfigStore {
  readonly #file: JsonFile<MessagingConfig>;
  readonly #onChange: () => void;
  #config: MessagingConfig;

  constructor(options: StoreOptions, onChange = () => {}) {
    this.#onChange = onChange;
    this.#file = new JsonFile('config.json', 'config', ConfigSchema, options);
    this.#config = this.#file.read(DEFAULT_MESSAGING_CONFIG, LOCKED_CONFIG);
  }

  /** The entries are the store's own: read them only. */
  get(): MessagingConfig {
    return { ...this.#config, platforms: { ...this.#config.platforms } };
  }

  platform(platform: PlatformId): MessagingPlatformConfig | undefined {
    return this.#config.platforms[platform];
  }

  isConfigured(platform: PlatformId): boolean {
    return this.platform(platform)?.enabled === true;
  }

  /** A given entry replaces the stored one whole. Throws for values that would make the file unreadable. */
  update({ enabled = this.#config.enabled, platforms }: Partial<MessagingConfig>): MessagingConfig {
    const checked = ConfigSchema.safeParse({ enabled, platforms: { ...this.#config.platforms, ...platforms } });
    if (!checked.success) throw new Error(`Invalid messaging settings: ${z.prettifyError(checked.error)}`);
    this.#config = checked.data;
    try {
      this.#file.write(this.#config);
    } finally {
      this.#onChange();
    }
    return this.get();
  }

  /** Changes single fields of an entry, so that owners and pairings outlive a new token. */
  patchPlatform(platform: PlatformId, patch: Partial<MessagingPlatformConfig>, enabled?: boolean): MessagingConfig {
    return this.update({
      enabled,
      platforms: { [platform]: { enabled: false, ...this.platform(platform), ...patch } },
    });
  }
}
