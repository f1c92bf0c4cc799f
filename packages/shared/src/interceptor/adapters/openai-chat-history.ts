/*
 * Repairs and then checks the tool calls in a Chat Completions history. The repair removes calls
 * without an id and, if there were any, the tool results that match no remaining call; it edits
 * the body and reports the counts. The check changes nothing and throws a MalformedBodyError at
 * the first fault. The repair has to run first, or histories it could recover would be refused.
 */
import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import type { JsonObject } from '../metadata-fields.ts';
import { recordsOf, textOf } from './json-lists.ts';
import { MalformedBodyError, type MalformedBodyCode } from './malformed-body.ts';

/** Recovers a conversation whose stored calls lack ids: each replay of it would be refused. */
export function sanitizeOpenAiHistoryInPlace(body: JsonObject): {
  droppedToolCalls: number;
  droppedToolResults: number;
} {
  // Filled from the whole history before any result is judged, so the repair does not mind a
  // result that stands before its call.
  const known = new Set<string>();
  let droppedToolCalls = 0;
  for (const message of recordsOf(body.messages)) {
    if (message.role !== 'assistant' || !Array.isArray(message.tool_calls)) continue;
    const calls = message.tool_calls as unknown[];
    // textOf turns an id that is no string into '', so such calls go the same way as those with an
    // empty id.
    const kept = calls.filter((call) => isRecord(call) && textOf(call.id) !== '') as JsonObject[];
    for (const call of kept) known.add(textOf(call.id));
    if (kept.length === calls.length) continue;
    droppedToolCalls += calls.length - kept.length;
    // With no calls left the key is removed, so no empty list is sent.
    if (kept.length > 0) message.tool_calls = kept;
    else delete message.tool_calls;
  }
  // Results are pruned only after calls were dropped. In a history whose calls all have ids, a
  // stray result stays and is left for validateOpenAiChatBody to refuse.
  if (droppedToolCalls === 0) return { droppedToolCalls, droppedToolResults: 0 };

  // The cast holds because a count above zero means calls were found in a list of messages.
  const messages = body.messages as unknown[];
  const isOrphan = (message: unknown) =>
    isRecord(message) && message.role === 'tool' && !known.has(textOf(message.tool_call_id));
  const kept = messages.filter((message) => !isOrphan(message));
  const droppedToolResults = messages.length - kept.length;
  if (droppedToolResults > 0) body.messages = kept;
  debugLog(
    `[OpenAI History] Sanitized poisoned history: dropped ${droppedToolCalls} empty-id tool_call(s) ` +
      `and ${droppedToolResults} orphan tool result(s)`,
  );
  return { droppedToolCalls, droppedToolResults };
}

export function validateOpenAiChatBody(body: JsonObject): void {
  if (!Array.isArray(body.messages)) return;
  // Grows as the messages are walked, so a result must come after its call: a result for "a" in
  // messages[0] is refused even if messages[1] makes that call.
  const known = new Set<string>();
  for (const [index, message] of (body.messages as unknown[]).entries()) {
    if (!isRecord(message)) continue;
    if (message.role === 'assistant') checkCalls(index, message, known);
    if (message.role === 'tool') checkResult(index, textOf(message.tool_call_id), known);
  }
}

function checkCalls(index: number, message: JsonObject, known: Set<string>): void {
  for (const call of recordsOf(message.tool_calls)) {
    const id = textOf(call.id);
    if (!id) refuse('missing_tool_call_id', `messages[${index}].tool_calls[*] missing id`);
    // Ids must be unique across the whole conversation, not just within one message.
    if (known.has(id)) {
      refuse('duplicate_tool_call_id', `messages[${index}].tool_calls[*] reuses id "${id}" already seen earlier`);
    }
    known.add(id);
    // Calls of other kinds carry their name elsewhere.
    const called = call.type === 'custom' ? call.custom : call.function;
    if (!isRecord(called) || !textOf(called.name).trim()) {
      refuse('empty_tool_name', `messages[${index}].tool_calls[*] (id="${id}") has empty function.name`);
    }
  }
}

function checkResult(index: number, id: string, known: Set<string>): void {
  if (!id) refuse('missing_tool_call_id', `messages[${index}] (role=tool) missing tool_call_id`);
  if (known.has(id)) return;
  refuse('orphaned_function_call_output', `messages[${index}] (role=tool) references unknown tool_call_id "${id}"`);
}

/**
 * Throws in every case, so a check ends at its first fault.
 */
function refuse(code: MalformedBodyCode, detail: string): never {
  throw new MalformedBodyError('openai', code, detail);
}
