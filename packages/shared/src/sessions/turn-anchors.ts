import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../utils/is-record.ts';

const VERSION = 1;

/** By the id of a stored message: where its backend can fork the conversation. */
interface TurnAnchorIndex<Anchor> {
  version: number;
  anchors: Record<string, Anchor>;
}

interface ClaudeTurnAnchor {
  sdkSessionId: string;
  sdkMessageUuid: string;
}

/** By session folder. Each change rewrites a whole file, so two at once would lose an entry. */
const changes = new Map<string, Promise<unknown>>();

function inOrder(folder: string, change: () => Promise<void>): Promise<void> {
  const done = turnAnchorsSettled(folder).then(change);
  const settled: Promise<unknown> = done
    .catch(() => {})
    .then(() => changes.get(folder) === settled && changes.delete(folder));
  changes.set(folder, settled);
  return done;
}

/** Waits for the changes begun so far, of one session folder or of all. */
export async function turnAnchorsSettled(folder?: string): Promise<void> {
  await (folder === undefined ? Promise.all(changes.values()) : changes.get(folder));
}

/** The anchors of one backend, as a file in each session's folder. */
class TurnAnchorStore<Anchor> {
  readonly #fileName: string;
  readonly #parse: (value: unknown) => Anchor | undefined;

  constructor(fileName: string, parse: (value: unknown) => Anchor | undefined) {
    this.#fileName = fileName;
    this.#parse = parse;
  }

  /** Only well-formed entries; a file that cannot be read counts as empty. */
  async load(folder: string): Promise<TurnAnchorIndex<Anchor>> {
    await turnAnchorsSettled(folder);
    return { version: VERSION, anchors: Object.fromEntries(await this.#read(folder)) };
  }

  async save(folder: string, messageId: string, value: Anchor): Promise<void> {
    const anchor = this.#parse(value);
    if (!messageId || anchor === undefined) return;
    await inOrder(folder, async () => {
      const anchors = await this.#read(folder);
      if (JSON.stringify(anchors.get(messageId)) === JSON.stringify(anchor)) return;
      await this.#write(folder, anchors.set(messageId, anchor));
    });
  }

  async copyForBranch(parentFolder: string, branchFolder: string, messageIds: Iterable<string>): Promise<void> {
    const copied = new Set(messageIds);
    const { anchors } = await this.load(parentFolder);
    const kept = Object.entries(anchors).filter(([messageId]) => copied.has(messageId));
    if (kept.length) await inOrder(branchFolder, () => this.#write(branchFolder, new Map(kept)));
  }

  clear(folder: string): Promise<void> {
    return inOrder(folder, () => rm(join(folder, 'meta', this.#fileName), { force: true }));
  }

  async #read(folder: string): Promise<Map<string, Anchor>> {
    const file: unknown = await readFile(join(folder, 'meta', this.#fileName), 'utf8')
      .then(JSON.parse)
      .catch(() => undefined);
    const anchors = new Map<string, Anchor>();
    if (!isRecord(file) || !isRecord(file.anchors)) return anchors;
    for (const [messageId, value] of Object.entries(file.anchors)) {
      const anchor = this.#parse(value);
      if (messageId && anchor !== undefined) anchors.set(messageId, anchor);
    }
    return anchors;
  }

  async #write(folder: string, anchors: Map<string, Anchor>): Promise<void> {
    const meta = join(folder, 'meta');
    // Not recursive: that would bring the folder of a deleted session back.
    await mkdir(meta).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    const temporary = join(meta, `.${this.#fileName}.tmp`);
    await writeFile(temporary, JSON.stringify({ version: VERSION, anchors: Object.fromEntries(anchors) }));
    await rename(temporary, join(meta, this.#fileName));
  }
}

/** Backends get these ids on a command line, and an imported session brings its own. */
export const isBackendId = (value: unknown): value is string => typeof value === 'string' && /^\w[\w-]*$/.test(value);

export const claudeTurnAnchors = new TurnAnchorStore<ClaudeTurnAnchor>('claude-anchors.json', (value) => {
  if (!isRecord(value)) return undefined;
  const { sdkSessionId, sdkMessageUuid } = value;
  return isBackendId(sdkSessionId) && isBackendId(sdkMessageUuid) ? { sdkSessionId, sdkMessageUuid } : undefined;
});

/** Entries of the session's present conversation. */
export const piTurnAnchors = new TurnAnchorStore<string>('pi-anchors.json', (value) =>
  isBackendId(value) ? value : undefined,
);
