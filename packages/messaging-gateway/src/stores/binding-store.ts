/*
 * Keeps the bindings between chats and sessions in memory and mirrors them to `bindings.json`.
 * Entries are checked and their configs normalized once, at construction; after that, lookups are
 * answered from memory alone. Changes go through `#save`, which swaps the list, writes it whole
 * and then calls `onChange`. A refused write throws to the caller, but the change stays in force
 * until a restart.
 */
import { randomUUID } from 'node:crypto';
import { PLATFORM_IDS, type PlatformId } from '@velto/shared/protocol/messaging';
import { z } from 'zod';
import { chatOf, isSameChat, type Chat } from '../chat.ts';
import type { MessagingLogger } from '../logger.ts';
import { normalizeBindingConfig, StoredBindingConfigSchema, type BindingConfig } from './binding-config.ts';
import { JsonFile, validEntries, type StoreOptions } from './json-file.ts';

export interface ChannelBinding extends Chat {
  id: string;
  workspaceId: string;
  sessionId: string;
  channelName?: string;
  enabled: boolean;
  createdAt: number;
  /** Who has connected the chat, by code or command; absent where an older build did not write it down. */
  people?: string[];
  config: BindingConfig;
}

/**
 * A missing `config` stays undefined up to the transform, so that `normalizeBindingConfig` can
 * tell it from a config that merely lacks an access mode.
 */
const BindingSchema = z
  .object({
    id: z.string(),
    workspaceId: z.string(),
    sessionId: z.string(),
    platform: z.enum(PLATFORM_IDS),
    channelId: z.string(),
    threadId: z.number().optional(),
    channelName: z.string().optional(),
    enabled: z.boolean().default(true),
    createdAt: z.number().default(0),
    people: z.array(z.string()).optional(),
    config: StoredBindingConfigSchema.optional(),
  })
  .transform((stored): ChannelBinding => ({
    ...stored,
    config: normalizeBindingConfig(stored.platform, stored.config),
  }));

/** Which chat talks to which session. A chat has one binding at most, a session any number. */
export class BindingStore {
  readonly #file: JsonFile<unknown[]>;
  readonly #log: MessagingLogger;
  readonly #onChange: () => void;
  #bindings: ChannelBinding[];

  constructor(options: StoreOptions, onChange = () => {}) {
    this.#file = new JsonFile('bindings.json', 'bindings', z.array(z.unknown()), options);
    this.#log = options.logger;
    this.#onChange = onChange;
    // The file is read as unknown values and each entry is parsed by itself, so a bad one is left
    // out and the others load. Loading does not call `onChange`.
    this.#bindings = validEntries(BindingSchema, this.#file.read([]));
  }

  /**
   * The array is a copy, but the bindings in it are the store's own objects.
   */
  getAll(): ChannelBinding[] {
    return [...this.#bindings];
  }

  findById(bindingId: string): ChannelBinding | undefined {
    return this.#bindings.find(({ id }) => id === bindingId);
  }

  /**
   * Passes over disabled bindings, unlike `findById` and the unbind methods.
   */
  findByChannel(chat: Chat): ChannelBinding | undefined {
    return this.#bindings.find((binding) => binding.enabled && isSameChat(binding, chat));
  }

  findBySession(sessionId: string): ChannelBinding[] {
    return this.#bindings.filter((binding) => binding.enabled && binding.sessionId === sessionId);
  }

  /** Replaces whatever the chat was bound to, but not who is in it. */
  bind(
    workspaceId: string,
    sessionId: string,
    chat: Chat & { senderId?: string },
    channelName?: string,
  ): ChannelBinding {
    // An enabled binding without `people` leaves them undefined, so the new one still says that
    // they are unknown. A chat with no enabled binding starts from an empty list.
    const { people } = this.findByChannel(chat) ?? { people: [] };
    const fields = { workspaceId, sessionId, ...chatOf(chat), channelName };
    const config = normalizeBindingConfig(chat.platform);
    const binding = {
      id: randomUUID(),
      ...fields,
      enabled: true,
      createdAt: Date.now(),
      people: people && [...new Set([people, chat.senderId ?? []].flat())],
      config,
    };
    // Drops disabled bindings of the chat as well, which keeps it at one binding.
    this.#save([...this.#bindings.filter((other) => !isSameChat(other, chat)), binding]);
    this.#log.info('binding created', { event: 'binding_created', ...fields, bindingId: binding.id });
    return binding;
  }

  updateBindingConfig(bindingId: string, patch: Partial<BindingConfig>): ChannelBinding | undefined {
    const binding = this.findById(bindingId);
    if (!binding) return undefined;
    const { platform, config } = binding;
    // The patch goes over the full current config, so the access mode already set survives. An
    // invalid value makes `parse` throw before anything has changed.
    binding.config = normalizeBindingConfig(platform, StoredBindingConfigSchema.parse({ ...config, ...patch }));
    // The binding was changed in place, so whoever holds it from an earlier lookup sees the new
    // config too.
    this.#save(this.#bindings);
    const patchedKeys = Object.keys(patch);
    this.#log.info('binding config updated', { event: 'binding_config_updated', bindingId, platform, patchedKeys });
    return binding;
  }

  /** Chats that were open to everybody follow the platform's rule again. */
  closeOpenBindings(platform: PlatformId): void {
    const open = this.#bindings.filter((it) => it.platform === platform && it.config.accessMode === 'open');
    for (const binding of open) binding.config = { ...binding.config, accessMode: 'inherit', allowedSenderIds: [] };
    // Without an open binding there is neither a write nor a call of `onChange`.
    if (open.length > 0) this.#save(this.#bindings);
  }

  unbind(chat: Chat): boolean {
    return this.#remove((binding) => isSameChat(binding, chat)) > 0;
  }

  unbindById(bindingId: string): boolean {
    return this.#remove(({ id }) => id === bindingId) > 0;
  }

  /**
   * Without a platform, the session loses its bindings on every platform. Gives how many were
   * removed.
   */
  unbindSession(sessionId: string, platform?: PlatformId): number {
    return this.#remove((binding) => binding.sessionId === sessionId && (!platform || binding.platform === platform));
  }

  #remove(matches: (binding: ChannelBinding) => boolean): number {
    const removed = this.#bindings.filter(matches);
    // When the write fails, this throws before the log lines and the count, though the bindings
    // are already gone from memory.
    if (removed.length > 0) this.#save(this.#bindings.filter((binding) => !matches(binding)));
    for (const { id: bindingId, sessionId, platform, channelId } of removed) {
      this.#log.info('binding removed', { event: 'binding_removed', bindingId, sessionId, platform, channelId });
    }
    return removed.length;
  }

  /** The change holds even when the file refuses it, so it is told either way. */
  #save(bindings: ChannelBinding[]): void {
    // Set before the write, so that `onChange` finds the new list even when the write throws.
    this.#bindings = bindings;
    try {
      this.#file.write(bindings);
    } finally {
      this.#onChange();
    }
  }
}
