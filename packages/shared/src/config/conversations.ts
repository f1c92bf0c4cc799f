import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { ensureWorkspaceDir } from './paths.ts';

export interface ConversationMessage {
  type: string;
  toolName?: string;
  toolInput?: unknown;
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
  const text = JSON.stringify({ messages, tokenUsage, savedAt: Date.now() }, null, 2);
  atomicWriteFileSync(join(ensureWorkspaceDir(workspaceId), 'conversation.json'), text);
}

function withWritableInput(message: ConversationMessage, index: number): ConversationMessage {
  try {
    JSON.stringify(message.toolInput);
    return message;
  } catch (error) {
    const keys = isRecord(message.toolInput) ? Object.keys(message.toolInput).join(', ') : '';
    console.error(
      `[storage] [CYCLIC STRUCTURE] in message ${index} toolInput (tool: ${message.toolName}), keys: ${keys}, error: ${String(error)}`,
    );
    return { ...message, toolInput: { error: '[non-serializable input]' } };
  }
}
