import { statSync } from 'node:fs';
import { say, tell } from '../../i18n/say.ts';
import { readLines } from '../../utils/disk/json-lines.ts';
import { noteSetAsideFile } from '../../utils/disk/json-store.ts';
import { notePassedOverFile } from '../../utils/disk/passed-over-files.ts';
import { expandPath } from '../../utils/paths.ts';
import { isRecordOurs } from '../../workspaces/records.ts';
import { createSessionHeader } from '../format/header.ts';
import { parseMessages, readSessionFile } from '../format/jsonl.ts';
import type { SessionFileContent } from '../format/jsonl.ts';
import { getSessionFilePath, getSessionPath } from '../paths.ts';
import { expandSessionPath } from '../format/portable-path.ts';
import { DEFAULT_TOKEN_USAGE } from '../types.ts';
import type { SessionFields, SessionHeader, SessionMetadata, StoredMessage, StoredSession } from '../types.ts';
import { keepUnreadableFile } from './unreadable-files.ts';

/** What the conversation needs to go on. Never the permission mode: a guess must not let an agent do more. */
const SALVAGED_FIELDS = ['name', 'sdkSessionId', 'workingDirectory', 'sdkCwd', 'llmConnection', 'model'] as const;

/**
 * For a file whose header is damaged or missing: keeps a copy, and gives the session as far as its messages tell, with
 * a notice for its user. The file stays as it is until the next save. Gives nothing when it holds no message.
 */
export function recoverSession(root: string, id: string): SessionFileContent | undefined {
  const file = getSessionFilePath(root, id);
  const readable = readSessionFile(file);
  if (readable) return readable;
  if (!isRecordOurs(root, 'session', id)) return undefined;
  try {
    return rebuild(root, id, file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.error(`[sessions] Failed to read ${file}:`, error);
    return undefined;
  }
}

/**
 * For a file that can't be read, or of which no message is left. Its session is listed as one that has messages, so
 * that opening it fails and names the file, and nothing is saved over that.
 */
export function headerOfUnreadable(
  root: string,
  id: string,
): (SessionHeader & Pick<SessionMetadata, 'isUnreadable'>) | undefined {
  const stats = statSync(getSessionPath(root, id), { throwIfNoEntry: false });
  if (!stats) return undefined;
  notePassedOverFile(getSessionFilePath(root, id));
  const time = Math.trunc(stats.mtimeMs);
  const fields = { id, workspaceRootPath: root, createdAt: time, lastUsedAt: time, lastMessageAt: time };
  const header = createSessionHeader({ ...fields, messages: [], tokenUsage: { ...DEFAULT_TOKEN_USAGE } });
  return { ...header, lastUsedAt: time, messageCount: 1, preview: id, isUnreadable: true };
}

function rebuild(root: string, id: string, file: string): SessionFileContent | undefined {
  const folder = getSessionPath(root, id);
  const lines = [...readLines(file)];
  const messages = parseMessages(lines, folder).filter((message) => message.id && message.type);
  if (messages.length === 0) return undefined;
  const lastUsedAt = Math.trunc(statSync(file).mtimeMs);
  const copy = keepUnreadableFile(file) ?? '';
  noteSetAsideFile({ path: file, copy });
  const { content, said } = tell({ content: say('engine.notice.rebuilt', { path: copy }) });
  const notice: StoredMessage = { id: `recovered-${lastUsedAt}`, type: 'info', content, said, timestamp: lastUsedAt };
  const session: StoredSession = {
    ...salvageFields(expandSessionPath(lines[0]!, folder)),
    id,
    workspaceRootPath: root,
    createdAt: messages[0]!.timestamp ?? lastUsedAt,
    lastUsedAt,
    lastMessageAt: messages.at(-1)!.timestamp,
    messages: [...messages, notice],
    tokenUsage: { ...DEFAULT_TOKEN_USAGE },
  };
  return { header: { ...createSessionHeader(session), lastUsedAt }, session, unreadableLines: 0 };
}

function salvageFields(line: string): Partial<SessionFields> {
  const fields: Partial<SessionFields> = {};
  // The input of a tool may have a "name" too.
  if (!line.includes('"workspaceRootPath":')) return fields;
  for (const field of SALVAGED_FIELDS) {
    const text = new RegExp(String.raw`"${field}":("(?:[^"\\\p{Cc}]|\\["\\/nt])*")`, 'u').exec(line)?.[1];
    if (text) fields[field] = JSON.parse(text) as string;
  }
  for (const field of ['workingDirectory', 'sdkCwd'] as const) fields[field] &&= expandPath(fields[field]);
  return fields;
}
