import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import { chmod, mkdir, realpath, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isPathSegment } from '@velto/core/path-segment';
import { joinLines, replaceFile } from '../../sessions/writing/replace-file.ts';
import { tryReadJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { keepUnreadableCopy } from '../../utils/disk/json-store.ts';
import { isDraftAttachmentContent, isSessionDraft } from './checks.ts';
import { DRAFTS_FILE } from '../paths.ts';
import type { DraftAttachmentContent, DraftAttachmentRef, SessionDraft } from '../types.ts';

const CONTENTS_DIR = join(dirname(DRAFTS_FILE), 'draft-attachments');

/** The drafts on disk: their texts in one small file, and what was pasted into them in files that are written once. */
export class DraftFiles {
  /** By file name. What nobody has asked for is not read. */
  readonly #contents = new Map<string, DraftAttachmentContent | undefined>();
  /** The file as it was last read or written here. */
  #stamp?: string;
  /** The same, of what was written here only: it needs no look at whether it can be read. */
  #written?: string;

  hasChanged(): boolean {
    return this.#stamp !== readStamp();
  }

  read(): Map<string, SessionDraft> {
    this.#stamp = readStamp();
    this.#contents.clear();
    const stored = tryReadJsonFileSync(DRAFTS_FILE);
    const drafts = new Map<string, SessionDraft>();
    for (const [sessionId, draft] of Object.entries(isDraftsFile(stored) ? stored.drafts : {})) {
      if (isRecord(draft) && Array.isArray(draft.attachments)) {
        draft.attachments = draft.attachments.filter((attachment) => this.#isThere(attachment));
      }
      if (isSessionDraft(draft)) drafts.set(sessionId, draft);
    }
    return drafts;
  }

  /** One at a time. Contents are written before the file that names them, and removed after it. */
  async write(drafts: ReadonlyMap<string, SessionDraft>): Promise<void> {
    const used = new Set<string>();
    const entries: [string, unknown][] = [];
    for (const [sessionId, { text, attachments = [] }] of drafts) {
      const stored = [];
      for (const attachment of attachments) stored.push(await this.#writeAttachment(attachment, used));
      entries.push([sessionId, { text, ...(stored.length > 0 && { attachments: stored }) }]);
    }
    if (this.#written !== readStamp()) keepUnreadableCopy(DRAFTS_FILE, isDraftsFile);
    await writeJson(DRAFTS_FILE, { drafts: Object.fromEntries(entries), updatedAt: Date.now() });
    this.#stamp = this.#written = readStamp();
    for (const name of this.#contents.keys()) {
      if (used.has(name)) continue;
      this.#contents.delete(name);
      await rm(join(CONTENTS_DIR, name), { force: true });
    }
  }

  /** A content that is gone costs its attachment, not the text beside it. */
  #isThere(stored: unknown): boolean {
    if (!isRecord(stored) || stored.contentFile === undefined) return true;
    const { contentFile } = stored;
    if (!isPathSegment(contentFile) || !existsSync(join(CONTENTS_DIR, contentFile))) return false;
    this.#contents.set(contentFile, undefined);
    return true;
  }

  /** Answers the attachment with its content, or nothing when that can't be read. */
  complete(stored: DraftAttachmentRef): DraftAttachmentRef[] {
    const { path, name, contentFile } = stored;
    if (!contentFile) return [stored];
    const content = this.#contents.get(contentFile) ?? tryReadJsonFileSync(join(CONTENTS_DIR, contentFile));
    const isWhole = isDraftAttachmentContent(content);
    if (isWhole) this.#contents.set(contentFile, content);
    // The next write would remove the damaged file.
    else this.#contents.delete(contentFile);
    return isWhole ? [{ path, name, content }] : [];
  }

  async #writeAttachment({ path, name, content, ...stored }: DraftAttachmentRef, used: Set<string>) {
    const contentFile = content ? await this.keep(content) : stored.contentFile;
    if (contentFile) used.add(contentFile);
    return { path, name, contentFile };
  }

  /** Answers its file's name. A large one is written before a draft has it, whose text would wait for it otherwise. */
  async keep(content: DraftAttachmentContent): Promise<string> {
    let contentFile = [...this.#contents].find(([, known]) => isDeepStrictEqual(known, content))?.[0];
    if (!contentFile) {
      contentFile = `${randomUUID()}.json`;
      await writeJson(join(CONTENTS_DIR, contentFile), content);
    }
    // The very object, so that the next comparison is over at once.
    this.#contents.set(contentFile, content);
    return contentFile;
  }
}

/** A file that is a link stays one, and keeps its permissions. */
async function writeJson(path: string, value: unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const target = await realpath(path).catch(() => path);
  const before = await stat(target).catch(() => undefined);
  await replaceFile(target, joinLines([JSON.stringify(value, null, 2)]), () => true);
  // Some external and network drives know no permissions.
  if (before) await chmod(target, before.mode).catch(() => undefined);
}

function readStamp(): string {
  const stats = statSync(DRAFTS_FILE, { throwIfNoEntry: false });
  return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : '';
}

function isDraftsFile(stored: unknown): stored is { drafts: Record<string, unknown> } {
  return isRecord(stored) && isRecord(stored.drafts);
}
