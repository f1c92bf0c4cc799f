/*
 * Records refused senders in memory and in `pending.json`, so that they can be listed, looked up
 * and dismissed. A repeated refusal replaces the earlier entry and raises its count. Age is judged
 * on reading: `list` hides what is older than seven days, and the next recorded refusal drops it
 * for good. `onChange` is called before the file is written, so listeners go by what is in memory.
 */
import {
  PLATFORM_IDS,
  type MessagingPendingSenderInfo as PendingSender,
  type PendingEntryKey,
  type PlatformId,
} from '@velto/shared/protocol/messaging';
import { z } from 'zod';
import { JsonFile, validEntries, type StoreOptions } from './json-file.ts';

const PENDING_LIFETIME_MS = 7 * 24 * 60 * 60_000;
export const MAX_ENTRIES = 50;

const PendingSenderSchema = z.object({
  platform: z.enum(PLATFORM_IDS),
  userId: z.string(),
  displayName: z.string().optional(),
  username: z.string().optional(),
  lastAttemptAt: z.number(),
  attemptCount: z.number(),
  reason: z.enum(['not-owner', 'not-on-binding-allowlist']).default('not-owner'),
  bindingId: z.string().optional(),
  sessionId: z.string().optional(),
  channelId: z.string().optional(),
  threadId: z.number().optional(),
});

export type Rejection = Omit<PendingSender, 'lastAttemptAt' | 'attemptCount'> & Required<Pick<PendingSender, 'reason'>>;

/**
 * A reason or binding that the key lacks is not compared, so a bare sender matches all of their
 * entries on that platform.
 */
const matches = (entry: PendingSender, platform: PlatformId, userId: string, key?: PendingEntryKey): boolean =>
  entry.platform === platform &&
  entry.userId === userId &&
  (!key?.reason || entry.reason === key.reason) &&
  (!key?.bindingId || entry.bindingId === key.bindingId);

/** Senders who were refused, latest first: one entry for each sender, reason and binding. */
export class PendingSendersStore {
  readonly #file: JsonFile<unknown[]>;
  readonly #onChange: () => void;
  #entries: PendingSender[];

  constructor(options: Omit<StoreOptions, 'legacyStorageDir'>, onChange = () => {}) {
    this.#file = new JsonFile('pending.json', 'pending_senders', z.array(z.unknown()), options);
    this.#onChange = onChange;
    this.#entries = validEntries(PendingSenderSchema, this.#file.read([]));
  }

  list(platform?: PlatformId): PendingSender[] {
    const oldest = Date.now() - PENDING_LIFETIME_MS;
    // `filter` makes a new array, so sorting leaves `#entries` as it is.
    return this.#entries
      .filter((entry) => entry.lastAttemptAt > oldest && (!platform || entry.platform === platform))
      .sort((a, b) => b.lastAttemptAt - a.lastAttemptAt);
  }

  find(platform: PlatformId, userId: string, key?: PendingEntryKey): PendingSender | undefined {
    return this.list().find((entry) => matches(entry, platform, userId, key));
  }

  recordRejection(rejection: Rejection): PendingSender {
    const { platform, userId, reason, bindingId } = rejection;
    const live = this.list();
    // The binding is compared outside the key, where undefined would match any: a refusal without
    // a binding must not take over the entry of one with a binding.
    const earlier = live.find((entry) => matches(entry, platform, userId, { reason }) && entry.bindingId === bindingId);
    const entry = {
      ...rejection,
      displayName: rejection.displayName || earlier?.displayName,
      username: rejection.username || earlier?.username,
      lastAttemptAt: Date.now(),
      attemptCount: (earlier?.attemptCount ?? 0) + 1,
    };
    // The live entries come latest first, so the cut at 50 loses the oldest. `earlier` is the same
    // object as in `live`, which is why comparing by identity removes it.
    this.#hold([entry, ...live.filter((other) => other !== earlier)].slice(0, MAX_ENTRIES));
    // A failed write is logged and not thrown, so the caller still gets the entry.
    this.#file.tryWrite(this.#entries);
    return entry;
  }

  /** What the key leaves out matches anything. */
  dismiss(platform: PlatformId, userId: string, key?: PendingEntryKey): boolean {
    const kept = this.#entries.filter((entry) => !matches(entry, platform, userId, key));
    if (kept.length === this.#entries.length) return false;
    this.#hold(kept);
    // Throws when the file refuses it, although the entries are already gone from memory.
    this.#file.write(kept);
    return true;
  }

  #hold(entries: PendingSender[]): void {
    this.#entries = entries;
    this.#onChange();
  }
}
