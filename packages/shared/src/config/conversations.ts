/*
 * Stores one conversation and one plan for a workspace as separate JSON files in its data folder,
 * all synchronously. Writes pass through `writeData` and reads through `readData`, and the loaders
 * check only the outer shape of what comes back. Saving a conversation has a second try: when the
 * whole can't be written, the tool inputs that fail to serialize are replaced one by one. Saving a
 * plan has none, so its errors reach the caller.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { ensureWorkspaceDir, getWorkspaceDataPath } from './paths.ts';

const CONVERSATION_FILE = 'conversation.json';
const PLAN_FILE = 'plan.json';

interface ConversationMessage {
  type: string;
  toolName?: string;
  toolInput?: unknown;
}

interface SavedConversation {
  messages: ConversationMessage[];
  tokenUsage: unknown;
  savedAt: number;
}

/** Null when there is none that can be read. */
export function loadWorkspaceConversation(workspaceId: string): SavedConversation | null {
  const stored = readData(workspaceId, CONVERSATION_FILE);
  // The test covers only the record and its `messages` array; callers get the entries and the
  // other fields as they were stored.
  return isRecord(stored) && Array.isArray(stored.messages) ? (stored as unknown as SavedConversation) : null;
}

export function clearWorkspaceConversation(workspaceId: string): void {
  rmSync(join(getWorkspaceDataPath(workspaceId), CONVERSATION_FILE), { force: true });
}

export function saveWorkspacePlan(workspaceId: string, plan: unknown): void {
  writeData(workspaceId, PLAN_FILE, { plan, savedAt: Date.now() });
}

/** Null when there is none that can be read. */
export function loadWorkspacePlan(workspaceId: string): unknown {
  const stored = readData(workspaceId, PLAN_FILE);
  // `JSON.stringify` drops a plan of `undefined`, so it comes back as null, just as a stored null
  // does.
  return isRecord(stored) ? (stored.plan ?? null) : null;
}

export function clearWorkspacePlan(workspaceId: string): void {
  rmSync(join(getWorkspaceDataPath(workspaceId), PLAN_FILE), { force: true });
}

/** Never throws: what can't be written costs at most the tool inputs at fault. */
export function saveWorkspaceConversation(
  workspaceId: string,
  messages: ConversationMessage[],
  tokenUsage: unknown,
): void {
  try {
    write(workspaceId, messages, tokenUsage);
  } catch (error) {
    console.error('[storage] [CYCLIC STRUCTURE] Failed to save workspace conversation:', error);
    const types = messages.map((message) => message.type).join(', ');
    console.error(`[storage] Message count: ${messages.length}, message types: ${types}`);
    saveCleaned(workspaceId, messages, tokenUsage);
  }
}

function saveCleaned(workspaceId: string, messages: ConversationMessage[], tokenUsage: unknown): void {
  try {
    write(workspaceId, messages.map(withWritableInput), tokenUsage);
    debug('[storage] Saved sanitized workspace conversation successfully');
  } catch (error) {
    console.error('[storage] Failed to save even sanitized workspace conversation:', error);
  }
}

function write(workspaceId: string, messages: ConversationMessage[], tokenUsage: unknown): void {
  writeData(workspaceId, CONVERSATION_FILE, { messages, tokenUsage, savedAt: Date.now() });
}

function writeData(workspaceId: string, file: string, value: object): void {
  // Before the folder is made: what can't be written must leave nothing behind.
  const text = JSON.stringify(value, null, 2);
  atomicWriteFileSync(join(ensureWorkspaceDir(workspaceId), file), text);
}

function readData(workspaceId: string, file: string): unknown {
  return attempt(() => readJsonFileSync(join(getWorkspaceDataPath(workspaceId), file)));
}

function withWritableInput(message: ConversationMessage, index: number): ConversationMessage {
  try {
    // Only whether this throws matters, as it does for a cycle or a BigInt; the text is thrown
    // away. A missing input gives `undefined` without throwing, so such a message stays as it is.
    JSON.stringify(message.toolInput);
    return message;
  } catch (error) {
    // Only top-level names go into the log, since the input itself can't be turned into JSON.
    const keys = isRecord(message.toolInput) ? Object.keys(message.toolInput).join(', ') : '';
    console.error(
      `[storage] [CYCLIC STRUCTURE] in message ${index} toolInput (tool: ${message.toolName}), keys: ${keys}, error: ${String(error)}`,
    );
    // A copy, because the caller still holds the original message with its real input.
    return { ...message, toolInput: { error: '[non-serializable input]' } };
  }
}
