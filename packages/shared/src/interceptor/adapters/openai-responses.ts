/*
 * Prepares requests to OpenAI's Responses API and supplies the transform that strips their
 * streamed answers. Tool schemas gain the metadata fields first, then what is stored about earlier
 * calls goes back into the history. Both steps change the body in place and return that same
 * object, so a caller can chain them.
 */
import { debugLog } from '../debug-log.ts';
import type { JsonObject } from '../metadata-fields.ts';
import { createOpenAiResponsesSseStrippingStream } from '../streams/openai-responses-stream.ts';
import type { ApiAdapter } from './api-adapter.ts';
import { recordsOf } from './json-lists.ts';
import { putMetadataBack } from './openai-chat.ts';
import {
  continuesStoredResponse,
  repairResponsesHistoryInPlace,
  validateOpenAiResponsesBody,
} from './openai-responses-history.ts';
import { addMetadataToSchemas } from './tool-schemas.ts';

function injectMetadataIntoHistory(body: JsonObject): JsonObject {
  if (!Array.isArray(body.input)) return body;
  // The repair changes the array itself, so it has to come before the loop, which then walks the
  // repaired items. A body that continues a stored response skips the repair but still gets its
  // metadata back.
  if (!continuesStoredResponse(body)) repairResponsesHistoryInPlace(body.input);
  let count = 0;
  for (const item of recordsOf(body.input)) {
    if (item.type === 'function_call' && putMetadataBack(String(item.call_id), item)) count++;
  }
  if (count > 0) debugLog(`[OpenAI Responses History] Re-injected metadata into ${count} function_call items`);
  return body;
}

export const openAiResponsesAdapter: ApiAdapter = {
  name: 'openai-responses',
  shouldIntercept: (url) => url.includes('/responses'),
  addMetadataToTools(body) {
    // Newer models get their tools as items of the conversation.
    const lists = [body, ...recordsOf(body.input)].flatMap((holder) => recordsOf(holder.tools));
    // This API keeps name and parameters in the tool itself, so the tool is its own holder.
    // Undefined makes the helper skip tools of other types.
    addMetadataToSchemas('OpenAI Responses', lists, (tool) =>
      tool.type === 'function' ? { holder: tool, schema: tool.parameters } : undefined,
    );
    return body;
  },
  injectMetadataIntoHistory,
  validateOutgoingBody: validateOpenAiResponsesBody,
  createSseProcessor: createOpenAiResponsesSseStrippingStream,
  stripsSseMetadata: true,
};
