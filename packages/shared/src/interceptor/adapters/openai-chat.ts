/*
 * Implements the adapter for the Chat Completions API, where a call's arguments are JSON text
 * inside `function`. Restoring metadata also cleans the history, and validation is a separate step
 * that relies on this having been done. Both work on the same body object, which is changed in
 * place.
 */
import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import { parseObject, withStoredMetadata, type JsonObject } from '../metadata-fields.ts';
import { createOpenAiSseStrippingStream } from '../streams/openai-chat-stream.ts';
import type { ApiAdapter } from './api-adapter.ts';
import { recordsOf } from './json-lists.ts';
import { sanitizeOpenAiHistoryInPlace, validateOpenAiChatBody } from './openai-chat-history.ts';
import { addMetadataToSchemas } from './tool-schemas.ts';

function injectMetadataIntoHistory(body: JsonObject): JsonObject {
  // Runs before the loop so that calls without an id are already gone when metadata is looked up
  // by id.
  sanitizeOpenAiHistoryInPlace(body);
  let count = 0;
  const messages = recordsOf(body.messages).filter((message) => message.role === 'assistant');
  for (const call of messages.flatMap((message) => recordsOf(message.tool_calls))) {
    if (typeof call.id !== 'string' || !isRecord(call.function)) continue;
    if (putMetadataBack(call.id, call.function)) count++;
  }
  if (count > 0) debugLog(`[OpenAI History] Re-injected metadata into ${count} tool_calls`);
  return body;
}

/** For calls whose arguments are JSON text; says whether they were changed. */
export function putMetadataBack(toolCallId: string, holder: JsonObject): boolean {
  const input = typeof holder.arguments === 'string' ? parseObject(holder.arguments) : undefined;
  // Arguments that are no string, or that don't parse to an object, are left untouched, as are
  // calls with nothing to add. In those cases `full` is undefined and the result is false.
  const full = input && withStoredMetadata(toolCallId, input);
  if (full) holder.arguments = JSON.stringify(full);
  return full !== undefined;
}

export const openAiAdapter: ApiAdapter = {
  name: 'openai',
  shouldIntercept: (url) => url.includes('/chat/completions'),
  addMetadataToTools(body) {
    // Tools of another type yield undefined, since they have no `function.parameters` to extend.
    addMetadataToSchemas('OpenAI', recordsOf(body.tools), (tool) =>
      tool.type === 'function' && isRecord(tool.function)
        ? { holder: tool.function, schema: tool.function.parameters }
        : undefined,
    );
    return body;
  },
  injectMetadataIntoHistory,
  validateOutgoingBody: validateOpenAiChatBody,
  createSseProcessor: createOpenAiSseStrippingStream,
  stripsSseMetadata: true,
};
