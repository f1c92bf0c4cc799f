import { copyFileSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { untilWritten } from '@velto/shared/utils/disk/awaited-writes';
import { writeJsonFile } from '@velto/shared/utils/disk/json-store';
import type { ZodType } from 'zod';
import { messageOf } from '@velto/shared/utils/message-of';
import type { MessagingLogger } from '../logger.ts';
import { UnsavedChangeError } from './unsaved-change.ts';

export interface StoreOptions {
  storageDir: string;
  /** Where older builds kept the file; it is copied from there once. */
  legacyStorageDir?: string;
  logger: MessagingLogger;
}

/** The file behind a store. What the store holds in memory stands, also when the file refuses it. */
export class JsonFile<Content> {
  readonly #filePath: string;
  readonly #subject: string;
  readonly #schema: ZodType<Content>;
  readonly #log: MessagingLogger;

  /** `subject` begins the names of its log events. */
  constructor(name: string, subject: string, schema: ZodType<Content>, options: StoreOptions) {
    this.#filePath = join(options.storageDir, name);
    this.#subject = subject;
    this.#schema = schema;
    this.#log = options.logger;
    if (options.legacyStorageDir) this.#migrate(join(options.legacyStorageDir, name));
  }

  read(whenMissing: Content, whenUnreadable = whenMissing): Content {
    if (!existsSync(this.#filePath)) return whenMissing;
    try {
      return this.#schema.parse(readJsonFileSync(this.#filePath));
    } catch (error) {
      this.#logFailure('load', error);
      return whenUnreadable;
    }
  }

  /** Throws when the file refuses it, since a restart would undo what somebody asked for. */
  write(content: Content): void {
    const failure = this.tryWrite(content);
    if (failure) throw failure;
  }

  /** For the gateway's own notes, which nobody waits for. A file that could not be read is kept aside first. */
  tryWrite(content: Content): UnsavedChangeError | undefined {
    try {
      writeJsonFile(this.#filePath, content, (stored) => this.#schema.safeParse(stored).success);
      return undefined;
    } catch (error) {
      this.#logFailure('save', error);
      return new UnsavedChangeError(messageOf(error));
    }
  }

  /** For notes that change with every turn: others are served while the disk takes them. */
  writeSoon(content: Content): void {
    Promise.resolve(untilWritten(() => this.tryWrite(content))).catch((error: unknown) =>
      this.#logFailure('save', error),
    );
  }

  #migrate(legacyFile: string): void {
    const filePath = this.#filePath;
    if (existsSync(filePath) || !existsSync(legacyFile)) return;
    try {
      mkdirSync(dirname(filePath), { recursive: true });
      copyFileSync(legacyFile, filePath);
      this.#log.info('migrated from legacy location', { event: `${this.#subject}_migrated`, legacyFile, filePath });
    } catch (error) {
      this.#logFailure('migration', error);
    }
  }

  #logFailure(step: 'load' | 'save' | 'migration', error: unknown): void {
    const event = `${this.#subject}_${step}_failed`;
    this.#log.error(`${step} failed`, { event, filePath: this.#filePath, error: messageOf(error) });
  }
}

/** One damaged entry does not cost the others. */
export const validEntries = <Entry>(schema: ZodType<Entry>, entries: unknown[]): Entry[] =>
  entries.flatMap((entry) => schema.safeParse(entry).data ?? []);
