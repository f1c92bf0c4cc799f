import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../utils/is-record.ts';
import { messageOf } from '../utils/message-of.ts';
import { debugLog } from './debug-log.ts';
import { replaceFile } from './replace-file.ts';

/** What the model said about a tool call: why it makes it, and a short title for it. */
export interface ToolMetadata {
  intent?: string;
  displayName?: string;
}

type MetadataMap = Map<string, ToolMetadata>;

const fileOf = (folder: string) => join(folder, 'tool-metadata.json');
const keyOf = (folder: string | undefined, toolCallId: string) => `${folder ?? ''}:${toolCallId}`;

/**
 * The agent's process writes what the model said about its calls into the session's folder; the host reads it there.
 * A process without a current folder only reads.
 */
export class ToolMetadataStore {
  /** By folder and call id: servers that count their calls give every session the same ids. */
  #entries: MetadataMap = new Map();
  #folder: string | undefined;

  constructor(folder?: string) {
    this.#folder = folder;
  }

  get size(): number {
    return this.#entries.size;
  }

  setSessionDir(folder: string): void {
    this.#folder = folder;
    for (const [id, metadata] of readMetadataFileFromDir(folder)) this.#entries.set(keyOf(folder, id), metadata);
  }

  get(toolCallId: string, folder: string | undefined = this.#folder): ToolMetadata | undefined {
    const key = keyOf(folder, toolCallId);
    const known = this.#entries.get(key);
    if (known || !folder) return known;
    const found = readMetadataFileFromDir(folder).get(toolCallId);
    if (found) this.#entries.set(key, found);
    return found;
  }

  set(toolCallId: string, metadata: ToolMetadata): void {
    this.#entries.set(keyOf(this.#folder, toolCallId), metadata);
    this.#merge((stored) => stored.set(toolCallId, metadata));
  }

  delete(toolCallId: string): void {
    this.#entries.delete(keyOf(this.#folder, toolCallId));
    this.#merge((stored) => stored.delete(toolCallId));
  }

  /** Reads the file again right before writing, so entries that another process has added since stay. */
  #merge(update: (stored: MetadataMap) => unknown): void {
    if (!this.#folder) return;
    const path = fileOf(this.#folder);
    const stored = new Map(readMetadataFileFromDir(this.#folder));
    update(stored);
    try {
      replaceFile(path, JSON.stringify(Object.fromEntries(stored)));
    } catch (error) {
      debugLog(`[toolMetadataStore.write] Failed for file=${path}: ${messageOf(error)}`);
    }
  }
}

let lastRead: { path: string; stamp: string; entries: MetadataMap } | undefined;

/** A long history asks for many ids that have no entry, so an unchanged file is parsed once. */
function readMetadataFileFromDir(folder: string): MetadataMap {
  const path = fileOf(folder);
  try {
    const { ino, size, mtimeMs } = statSync(path);
    const stamp = `${ino} ${size} ${mtimeMs}`;
    if (lastRead?.path !== path || lastRead.stamp !== stamp) {
      lastRead = { path, stamp, entries: parseMetadata(readFileSync(path, 'utf8')) };
    }
    return lastRead.entries;
  } catch (error) {
    debugLog(`[toolMetadataStore.read] Failed for dir=${folder}: ${messageOf(error)}`);
    return new Map();
  }
}

function parseMetadata(text: string): MetadataMap {
  const stored: unknown = JSON.parse(text);
  const entries = isRecord(stored) ? Object.entries(stored) : [];
  return new Map(entries.filter((entry): entry is [string, ToolMetadata] => isRecord(entry[1])));
}

export const toolMetadataStore: ToolMetadataStore = new ToolMetadataStore(process.env.VELTO_SESSION_DIR || undefined);
