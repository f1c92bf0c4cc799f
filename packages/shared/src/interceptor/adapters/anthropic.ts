import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import { withStoredMetadata, type JsonObject } from '../metadata-fields.ts';
import { createAnthropicSseStrippingStream } from '../streams/anthropic-stream.ts';
import { modifyAnthropicRequest } from './anthropic-request.ts';
import type { ApiAdapter } from './api-adapter.ts';
import { recordsOf } from './json-lists.ts';
import { addMetadataToSchemas } from './tool-schemas.ts';

export const getConfiguredBaseUrl = (): string => process.env.ANTHROPIC_BASE_URL?.trim() || 'https://api.anthropic.com';

function injectMetadataIntoHistory(body: JsonObject): JsonObject {
  let count = 0;
  const messages = recordsOf(body.messages).filter((message) => message.role === 'assistant');
  for (const block of messages.flatMap((message) => recordsOf(message.content))) {
    if (block.type !== 'tool_use' || typeof block.id !== 'string' || !isRecord(block.input)) continue;
    const input = withStoredMetadata(block.id, block.input);
    if (!input) continue;
    block.input = input;
    count++;
  }
  if (count > 0) debugLog(`[Anthropic History] Re-injected metadata into ${count} tool_use blocks`);
  return body;
}

export const anthropicAdapter: ApiAdapter = {
  name: 'anthropic',
  shouldIntercept: (url) => url.startsWith(getConfiguredBaseUrl()) && url.includes('/messages'),
  addMetadataToTools(body) {
    addMetadataToSchemas('Anthropic', recordsOf(body.tools), (tool) => ({ holder: tool, schema: tool.input_schema }));
    return body;
  },
  injectMetadataIntoHistory,
  createSseProcessor: createAnthropicSseStrippingStream,
  stripsSseMetadata: true,
  modifyRequest: modifyAnthropicRequest,
};
