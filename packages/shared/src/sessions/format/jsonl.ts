import { closeSync, openSync, readSync } from 'node:fs';
import { dirname } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { safeJsonParse } from '../../utils/disk/files.ts';
import { readLines } from '../../utils/disk/json-lines.ts';
import { isRecord } from '../../utils/is-record.ts';
import { expandPath } from '../../utils/paths.ts';
import { createPauses } from '../../utils/pauses.ts';
import { isSessionHeader } from '../../workspaces/forms.ts';
import { createSessionHeader, dropMalformedFields, getStoredStatus, normalizeHeaderPermissionModes } from './header.ts';
import { expandSessionPath, makeSessionPathPortable } from './portable-path.ts';
import { DEFAULT_TOKEN_USAGE, pickSessionFields } from '../types.ts';
import type { SessionHeader, StoredMessage, StoredSession } from '../types.ts';
import { forgetSessionDeletion } from '../writing/deleted-sessions.ts';
import { joinLines, replaceFile } from '../writing/replace-file.ts';

const HEADER_READ_BYTES = 8192;
const LINE_FEED = 0x0a;

/** Reads are synchronous, so one buffer serves them all; a listing reads thousands of headers. */
const headerBuffer = Buffer.allocUnsafe(HEADER_READ_BYTES);

/** The first line of a session file, if it fits into the first 8192 bytes. */
export function readSessionHeader(sessionFile: string): SessionHeader | undefined {
  try {
    return parseHeader(readFirstLine(sessionFile, false).text, dirname(sessionFile));
  } catch (error) {
    debug('[jsonl] Failed to read session header:', sessionFile, error);
    return undefined;
  }
}

interface HeaderLine {
  header: SessionHeader;
  /** Bytes up to the first message. */
  length: number;
}

/** The first line, however long a summary or a draft has made it. Throws what went wrong. */
export function readHeaderLine(sessionFile: string): HeaderLine {
  const { text, length } = readFirstLine(sessionFile, true);
  return { header: parseHeader(text, dirname(sessionFile)), length };
}

export interface SessionFileContent {
  header: SessionHeader;
  session: StoredSession;
  /** Lines that are no messages and were left out. */
  unreadableLines: number;
}

export function readSessionJsonl(sessionFile: string): StoredSession | undefined {
  return readSessionFile(sessionFile)?.session;
}

export function readSessionFile(sessionFile: string): SessionFileContent | undefined {
  const reading = readInSteps(sessionFile);
  for (;;) {
    const { done, value } = reading.next();
    if (done) return value;
  }
}

/** The same, while the process goes on answering: a long conversation takes a second. */
export async function readSessionFileInSlices(sessionFile: string): Promise<SessionFileContent | undefined> {
  const reading = readInSteps(sessionFile);
  const pause = createPauses();
  for (;;) {
    const { done, value } = reading.next();
    if (done) return value;
    await pause();
  }
}

function* readInSteps(sessionFile: string): Generator<undefined, SessionFileContent | undefined> {
  const folder = dirname(sessionFile);
  const messages: StoredMessage[] = [];
  let header: SessionHeader | undefined;
  let unreadableLines = 0;
  try {
    for (const line of readLines(sessionFile)) {
      if (line === '') continue;
      if (header) {
        const message = parseMessage(line, folder);
        if (message) messages.push(message);
        else unreadableLines++;
      } else header = parseHeader(line, folder);
      yield;
    }
    return header && { header, session: toStoredSession(header, messages), unreadableLines };
  } catch (error) {
    debug('[jsonl] Failed to read session:', sessionFile, error);
    return undefined;
  }
}

/** For a folder that nobody else writes, such as that of an import; live sessions go through the persistence queue. */
export async function writeSessionJsonl(sessionFile: string, session: StoredSession): Promise<void> {
  const folder = dirname(sessionFile);
  forgetSessionDeletion(folder);
  const lines = sessionLines(createSessionHeader(session), session.messages, folder);
  await replaceFile(sessionFile, joinLines(lines), () => true);
}

/** The lines of a session file, without their line feeds. */
export function* sessionLines(
  header: SessionHeader,
  messages: readonly StoredMessage[],
  sessionDir: string,
): Generator<string> {
  yield makeSessionPathPortable(JSON.stringify(header), sessionDir);
  for (const message of messages) yield makeSessionPathPortable(JSON.stringify(message), sessionDir);
}

interface FirstLine {
  text: string;
  /** In bytes, with its line feed. */
  length: number;
}

export function readFirstLine(path: string, whole: boolean): FirstLine {
  const file = openSync(path, 'r');
  try {
    const read = readSync(file, headerBuffer, 0, HEADER_READ_BYTES, 0);
    const end = headerBuffer.indexOf(LINE_FEED, 1);
    // Beyond what was read stand the leftovers of earlier files.
    if (end > 0 && end < read) return { text: headerBuffer.toString('utf8', 0, end), length: end + 1 };
    if (whole && read === HEADER_READ_BYTES) return readLongLine(file, Buffer.from(headerBuffer));
    return { text: headerBuffer.toString('utf8', 0, read), length: read };
  } finally {
    closeSync(file);
  }
}

function readLongLine(file: number, start: Buffer): FirstLine {
  const chunks = [start];
  for (let length = start.length; ;) {
    const chunk = Buffer.allocUnsafe(8 * HEADER_READ_BYTES);
    const read = readSync(file, chunk, 0, chunk.length, length);
    const end = chunk.subarray(0, read).indexOf(LINE_FEED);
    chunks.push(chunk.subarray(0, end < 0 ? read : end));
    length += end < 0 ? read : end + 1;
    if (end >= 0 || read === 0) return { text: Buffer.concat(chunks).toString('utf8'), length };
  }
}

function parseHeader(line: string, folder: string): SessionHeader {
  const header = safeJsonParse(expandSessionPath(line, folder));
  if (!isSessionHeader(header)) throw new Error('The first line is not a session header');
  return dropMalformedFields(normalizeHeaderPermissionModes(header as unknown as SessionHeader));
}

/** The messages among the lines. */
export const parseMessages = (lines: readonly string[], folder: string): StoredMessage[] =>
  lines.flatMap((line) => parseMessage(line, folder) ?? []);

/** Two versions of a file that were merged have a second header among their messages. */
const isMessage = (value: unknown): value is StoredMessage =>
  isRecord(value) && typeof value.type === 'string' && typeof (value.content ?? '') === 'string';

function parseMessage(line: string, folder: string): StoredMessage | undefined {
  try {
    const message: unknown = JSON.parse(expandSessionPath(line, folder));
    return isMessage(message) ? message : undefined;
  } catch {
    return undefined;
  }
}

function toStoredSession(header: SessionHeader, messages: StoredMessage[]): StoredSession {
  const sessionStatus = getStoredStatus(header);
  const workingDirectory = header.workingDirectory ? expandPath(header.workingDirectory) : undefined;
  const sdkCwd = header.sdkCwd ? expandPath(header.sdkCwd) : workingDirectory;
  return {
    ...pickSessionFields(header),
    ...(sessionStatus && { sessionStatus }),
    workspaceRootPath: expandPath(header.workspaceRootPath),
    ...(workingDirectory && { workingDirectory }),
    ...(sdkCwd && { sdkCwd }),
    messages,
    tokenUsage: header.tokenUsage ?? { ...DEFAULT_TOKEN_USAGE },
  };
}
