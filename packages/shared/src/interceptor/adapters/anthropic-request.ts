/*
 * Prepares the body and headers of an outgoing Anthropic request. Cache markers in the body are
 * adjusted first, then the beta header is edited according to the 1M-context setting and the
 * fast-mode check on `body.model`. The body is changed in place and handed back, while header
 * edits go through a local variable, so the caller's options object stays as it was.
 */
import { FEATURE_FLAGS } from '../../feature-flags.ts';
import { debugLog } from '../debug-log.ts';
import type { JsonObject } from '../metadata-fields.ts';
import { is1MContextEnabled, isExtendedPromptCacheEnabled } from '../settings.ts';
import { appendBetaHeader, stripBetaHeader } from './beta-header.ts';
import { sanitizeEmptyTextCacheControl, stripPromptCacheTtl, upgradePromptCacheTtl } from './prompt-cache.ts';

const CONTEXT_1M_BETA = 'context-1m-2025-08-07';
const FAST_MODE_BETA = 'fast-mode-2026-02-01';
const FAST_MODE_MODEL = 'claude-opus-4-7';

/** Fast answers cost six times as much, so this stays with the one model they are meant for. */
export const shouldEnableFastMode = (model: unknown): boolean => FEATURE_FLAGS.fastMode && model === FAST_MODE_MODEL;

export function modifyAnthropicRequest(_url: string, options: RequestInit, body: JsonObject) {
  sanitizeEmptyTextCacheControl(body);
  const isExtended = isExtendedPromptCacheEnabled();
  const count = isExtended ? upgradePromptCacheTtl(body) : stripPromptCacheTtl(body);
  const change = isExtended ? 'upgraded to 1h' : 'stripped to API default (5m)';
  debugLog(`[Anthropic] prompt cache ttl: ${change} on ${count} block(s)`);

  let { headers } = options;
  if (!is1MContextEnabled()) {
    debugLog('[Anthropic] Stripping context-1m beta header (enable1MContext=false)');
    headers = stripBetaHeader(headers, CONTEXT_1M_BETA);
  }
  if (shouldEnableFastMode(body.model)) {
    body.speed = 'fast';
    debugLog(`[Fast Mode] Enabled for model=${String(body.model)}`);
    headers = appendBetaHeader(headers, FAST_MODE_BETA);
  }
  // The beta helpers return a new record, so unchanged identity means neither of them ran and the
  // caller's own options can go back without a copy.
  return { options: headers === options.headers ? options : { ...options, headers }, body };
}
