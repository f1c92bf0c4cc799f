import { existsSync, rmSync } from 'node:fs';
import { debug } from '../../utils/debug.ts';
import { safeJsonParse } from '../../utils/disk/files.ts';
import { finishBeforeEnd } from '../../utils/disk/unfinished-work.ts';
import { isRecord } from '../../utils/is-record.ts';
import { createKeyedMutex } from '../../utils/keyed-mutex.ts';
import { collectDirectoryFiles, MAX_BUNDLE_SIZE_BYTES, measureDirectoryFiles, restoreFiles } from './bundle-files.ts';
import { relocateSessionPaths } from './bundle-paths.ts';
import type { SessionBundle } from './bundle-types.ts';
import { validateSessionId } from '../ids.ts';
import { readFirstLine, readSessionFileInSlices, writeSessionJsonl } from '../format/jsonl.ts';
import { ensureSessionDir, getSessionFilePath, getSessionPath } from '../paths.ts';
import type { SessionHeader, StoredSession } from '../types.ts';

export * from './bundle-files.ts';
export type { SessionBundle } from './bundle-types.ts';

/** The session file travels as header and messages. */
const SESSION_FILES: ReadonlySet<string> = new Set(['session.jsonl', 'session.jsonl.tmp']);
const SKIPPED_FOLDERS: ReadonlySet<string> = new Set(['tmp']);

/** Flush the session's waiting writes first. Null when it can't be read or is too large. */
export async function serializeSession(root: string, sessionId: string): Promise<SessionBundle | null> {
  const file = getSessionFilePath(root, sessionId);
  if (!existsSync(file)) {
    debug('[bundle] Session file not found:', file);
    return null;
  }
  const reading = readSessionFileInSlices(file);
  // Before any wait, to match the messages: the chat may go on while they are read.
  const { text } = readFirstLine(file, true);
  const content = await reading;
  if (!content) {
    debug('[bundle] Failed to parse session JSONL:', file);
    return null;
  }
  // As stored: paths stay in their portable form, for the importing side to place.
  const header = safeJsonParse(text) as SessionHeader;
  const folder = getSessionPath(root, sessionId);
  const skipped = { skipFiles: SESSION_FILES, skipDirs: SKIPPED_FOLDERS };
  // Measured first: a file too large to read would be left out, and the bundle pass for the whole session.
  const total = await measureDirectoryFiles(folder, skipped);
  if (total > MAX_BUNDLE_SIZE_BYTES) {
    debug(`[bundle] Session exceeds max bundle size: ${total} bytes > ${MAX_BUNDLE_SIZE_BYTES} bytes`);
    return null;
  }
  const files = await collectDirectoryFiles(folder, skipped);
  return { version: 1, session: { header, messages: content.session.messages }, files };
}

/** A bundle's files are checked when they are restored. */
export function validateBundle(value: unknown): value is SessionBundle {
  if (!isRecord(value) || value.version !== 1 || !Array.isArray(value.files) || !isRecord(value.session)) return false;
  const { header, messages } = value.session;
  return isRecord(header) && isSafeId(header.id) && typeof header.createdAt === 'number' && Array.isArray(messages);
}

const inTurn = createKeyedMutex();

/**
 * Writes an imported session with its files into a new folder and returns it as it was written: its messages point to
 * that folder and no longer to the exporter's. Throws, and leaves nothing behind, when the session exists or a file of
 * the bundle is not sound.
 */
export async function restoreSession(
  root: string,
  session: StoredSession,
  bundle: SessionBundle,
): Promise<StoredSession> {
  validateSessionId(session.id);
  const folder = getSessionPath(root, session.id);
  return finishBeforeEnd(inTurn(folder, () => restoreInto(folder, root, session, bundle)));
}

async function restoreInto(
  folder: string,
  root: string,
  session: StoredSession,
  bundle: SessionBundle,
): Promise<StoredSession> {
  // A folder without it is what a crash left of an import, which is made good by the next.
  const file = getSessionFilePath(root, session.id);
  if (existsSync(file)) throw new Error(`Session ${session.id} already exists in target workspace`);
  const messages = relocateSessionPaths(session.messages, bundle.session.header.id, folder);
  const restored = { ...session, messages };
  try {
    ensureSessionDir(root, session.id);
    await restoreFiles(
      folder,
      bundle.files.filter((file) => !SESSION_FILES.has(String(file.relativePath).toLowerCase())),
    );
    await writeSessionJsonl(file, restored);
    return restored;
  } catch (error) {
    rmSync(folder, { recursive: true, force: true });
    throw error;
  }
}

function isSafeId(id: unknown): boolean {
  try {
    validateSessionId(id);
    return true;
  } catch {
    return false;
  }
}
