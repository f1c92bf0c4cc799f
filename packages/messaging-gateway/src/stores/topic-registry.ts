import { z } from 'zod';
import type { Chat } from '../chat.ts';
import type { MessagingLogger } from '../logger.ts';
import { JsonFile, validEntries, type StoreOptions } from './json-file.ts';

const FileSchema = z.object({ version: z.unknown().optional(), entries: z.array(z.unknown()) });

const TopicSchema = z.object({
  topicName: z.string(),
  platform: z.literal('telegram').catch('telegram'),
  chatId: z.string(),
  threadId: z.number(),
  createdAt: z.number().catch(Date.now),
  lastUsedAt: z.number().catch(Date.now),
});

export type TopicEntry = z.output<typeof TopicSchema>;
type CreateTopic = (topicName: string) => Promise<{ threadId: number }>;

/** Which forum topic was made for which name, so that no name gets a second one. */
export class TopicRegistry {
  readonly #file: JsonFile<z.output<typeof FileSchema>>;
  readonly #log: MessagingLogger;
  readonly #topics: Map<string, TopicEntry>;
  readonly #underWay = new Map<string, Promise<TopicEntry>>();

  constructor(options: Omit<StoreOptions, 'legacyStorageDir'>) {
    this.#file = new JsonFile('topics.json', 'topic_registry', FileSchema, options);
    this.#log = options.logger;
    const entries = validEntries(TopicSchema, this.#file.read({ entries: [] }).entries);
    this.#topics = new Map(entries.map((entry) => [entry.topicName, entry]));
  }

  /** A topic of a group that was paired before does not count: output would go where it is no longer wanted. */
  get(topicName: string, chatId: string): TopicEntry | undefined {
    const entry = this.#topics.get(topicName);
    return entry?.chatId === chatId ? entry : undefined;
  }

  async findOrCreate(topicName: string, chatId: string, createTopic: CreateTopic): Promise<TopicEntry> {
    const known = this.get(topicName, chatId);
    if (known) return this.#store({ ...known, lastUsedAt: Date.now() });

    const creation =
      this.#underWay.get(topicName) ??
      this.#create(topicName, chatId, createTopic).finally(() => this.#underWay.delete(topicName));
    this.#underWay.set(topicName, creation);
    return creation;
  }

  /** The topic itself stays in Telegram. */
  remove(topicName: string): void {
    if (!this.#topics.delete(topicName)) return;
    this.#file.write(this.#content);
    this.#log.info('topic entry removed', { event: 'topic_removed', topicName });
  }

  /** The topic is gone from Telegram: the next use of its name makes it anew, or an automation would write to nobody. */
  forget({ channelId, threadId }: Chat): void {
    const gone = [...this.#topics.values()].find((it) => it.chatId === channelId && it.threadId === threadId);
    if (!gone) return;
    this.#topics.delete(gone.topicName);
    this.#file.tryWrite(this.#content);
  }

  async #create(topicName: string, chatId: string, createTopic: CreateTopic): Promise<TopicEntry> {
    const { threadId } = await createTopic(topicName);
    this.#log.info('topic created', { event: 'topic_created', topicName, chatId, threadId });
    const now = Date.now();
    return this.#store({ topicName, platform: 'telegram', chatId, threadId, createdAt: now, lastUsedAt: now });
  }

  #store(entry: TopicEntry): TopicEntry {
    this.#topics.set(entry.topicName, entry);
    this.#file.tryWrite(this.#content);
    return entry;
  }

  get #content() {
    return { version: 1, entries: [...this.#topics.values()] };
  }
}
