import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import type { JsonObject } from '../metadata-fields.ts';
import { recordsOf } from './json-lists.ts';

/** In the order in which the API reads them. */
const cachePlaces = (body: JsonObject): JsonObject[] => [
  ...recordsOf(body.tools),
  ...recordsOf(body.system),
  ...recordsOf(body.messages).flatMap((message) => recordsOf(message.content)),
  body,
];

function ephemeralControls(body: JsonObject): JsonObject[] {
  const controls = cachePlaces(body).map((place) => place.cache_control);
  return controls.filter(isRecord).filter((control) => control.type === 'ephemeral');
}

/** All places at once: the API refuses a request where a 1-hour block comes after one of 5 minutes. */
export function upgradePromptCacheTtl(body: JsonObject): number {
  const controls = ephemeralControls(body);
  for (const control of controls) control.ttl = '1h';
  if (controls.length > 0) debugLog(`[Anthropic] Upgraded ${controls.length} cache_control block(s) to 1h TTL`);
  return controls.length;
}

export function stripPromptCacheTtl(body: JsonObject): number {
  const controls = ephemeralControls(body).filter((control) => 'ttl' in control);
  for (const control of controls) delete control.ttl;
  if (controls.length > 0) {
    debugLog(`[Anthropic] Stripped TTL from ${controls.length} cache_control block(s) (extendedPromptCache=false)`);
  }
  return controls.length;
}

/** The API refuses a request that marks an empty text for its cache. */
export function sanitizeEmptyTextCacheControl(body: JsonObject): void {
  const blocks = [
    ...recordsOf(body.system),
    ...recordsOf(body.messages).flatMap((message) => recordsOf(message.content)),
  ];
  for (const block of [...blocks, ...blocks.flatMap((outer) => recordsOf(outer.content))]) {
    if (block.type === 'text' && block.text === '') delete block.cache_control;
  }
}
