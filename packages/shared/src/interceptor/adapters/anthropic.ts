/*
 * Implements the adapter for Anthropic's messages API. On the way out it adds metadata fields to
 * tool schemas, restores stored metadata in the tool_use blocks of assistant messages, and adjusts
 * cache markers and beta headers; the stream processor it supplies handles the answer. The body is
 * changed in place throughout, whereas headers are replaced by new records. Settings and the base
 * URL are read at each call, not once at load.
 */
import { FEATURE_FLAGS } from '../../feature-flags.ts';
import { isRecord } from '../../utils/is-record.ts';
import { headerPairs } from '../../utils/redact-secrets.ts';
import { debugLog } from '../debug-log.ts';
import { withStoredMetadata, type JsonObject } from '../metadata-fields.ts';
import { is1MContextEnabled, isExtendedPromptCacheEnabled } from '../settings.ts';
import { createAnthropicSseStrippingStream } from '../streams/anthropic-stream.ts';
import type { ApiAdapter } from './api-adapter.ts';
import { recordsOf } from './json-lists.ts';
import { sanitizeEmptyTextCacheControl, stripPromptCacheTtl, upgradePromptCacheTtl } from './prompt-cache.ts';
import { addMetadataToSchemas } from './tool-schemas.ts';

const BETA_HEADER = 'anthropic-beta';
const CONTEXT_1M_BETA = 'context-1m-2025-08-07';
const FAST_MODE_BETA = 'fast-mode-2026-02-01';
const FAST_MODE_MODEL = 'claude-opus-4-7';

/**
 * A variable that is blank after trimming counts as unset, because `||` also passes over an empty
 * string.
 */
export const getConfiguredBaseUrl = (): string => process.env.ANTHROPIC_BASE_URL?.trim() || 'https://api.anthropic.com';

function injectMetadataIntoHistory(body: JsonObject): JsonObject {
  let count = 0;
  const messages = recordsOf(body.messages).filter((message) => message.role === 'assistant');
  for (const block of messages.flatMap((message) => recordsOf(message.content))) {
    // The id is the key to the stored metadata, and the fields can be added only to an object, so
    // a block lacking either is passed over.
    if (block.type !== 'tool_use' || typeof block.id !== 'string' || !isRecord(block.input)) continue;
    const input = withStoredMetadata(block.id, block.input);
    if (!input) continue;
    // recordsOf filters into new lists but keeps the same block objects, so this assignment
    // reaches the request body.
    block.input = input;
    count++;
  }
  if (count > 0) debugLog(`[Anthropic History] Re-injected metadata into ${count} tool_use blocks`);
  return body;
}

/** Fast answers cost six times as much, so this stays with the one model they are meant for. */
export const shouldEnableFastMode = (model: unknown): boolean => FEATURE_FLAGS.fastMode && model === FAST_MODE_MODEL;

function modifyRequest(_url: string, options: RequestInit, body: JsonObject) {
  sanitizeEmptyTextCacheControl(body);
  const isExtended = isExtendedPromptCacheEnabled();
  const count = isExtended ? upgradePromptCacheTtl(body) : stripPromptCacheTtl(body);
  const change = isExtended ? 'upgraded to 1h' : 'stripped to API default (5m)';
  debugLog(`[Anthropic] prompt cache ttl: ${change} on ${count} block(s)`);

  let { headers } = options;
  if (!is1MContextEnabled()) {
    debugLog('[Anthropic] Stripping context-1m beta header (enable1MContext=false)');
    // Once this setting is off, the result is a new record even if the header did not hold the
    // entry.
    headers = stripBetaHeader(headers, CONTEXT_1M_BETA);
  }
  if (shouldEnableFastMode(body.model)) {
    body.speed = 'fast';
    debugLog(`[Fast Mode] Enabled for model=${String(body.model)}`);
    headers = appendBetaHeader(headers, FAST_MODE_BETA);
  }
  return { options: headers === options.headers ? options : { ...options, headers }, body };
}

export function appendBetaHeader(headers: unknown, beta: string): Record<string, string> {
  const record = Object.fromEntries(headerPairs(headers));
  // Appends after a comma: 'one' with 'two' gives 'one,two'. Without an earlier value, the new
  // entry stands alone.
  record[BETA_HEADER] = record[BETA_HEADER] ? `${record[BETA_HEADER]},${beta}` : beta;
  return record;
}

export function stripBetaHeader(headers: unknown, beta: string): Record<string, string> {
  const record = Object.fromEntries(headerPairs(headers));
  const betas = record[BETA_HEADER]?.split(',');
  // Entries are trimmed only for the comparison, so the spacing of the others survives: 'one,
  // context-1m-2025-08-07, two' splits in three, loses the middle part and joins to 'one, two'.
  if (betas) record[BETA_HEADER] = betas.filter((item) => item.trim() !== beta).join(',');
  return record;
}

export const anthropicAdapter: ApiAdapter = {
  name: 'anthropic',
  // Both conditions must hold: a /messages path on another host is not taken unless
  // ANTHROPIC_BASE_URL points there.
  shouldIntercept: (url) => url.startsWith(getConfiguredBaseUrl()) && url.includes('/messages'),
  addMetadataToTools(body) {
    addMetadataToSchemas('Anthropic', recordsOf(body.tools), (tool) => ({ holder: tool, schema: tool.input_schema }));
    return body;
  },
  injectMetadataIntoHistory,
  createSseProcessor: createAnthropicSseStrippingStream,
  stripsSseMetadata: true,
  modifyRequest,
};
