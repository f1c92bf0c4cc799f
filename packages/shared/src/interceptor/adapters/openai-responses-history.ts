/*
 * Repairs and checks the function calls in the `input` list of a Responses request. The repair
 * gives calls without a call_id a made-up one, then removes outputs that match no call, all in the
 * list it was given. The check throws a MalformedBodyError at the first fault and, unlike the
 * repair, demands that an output follow its call.
 */
import { isRecord } from '../../utils/is-record.ts';
import { debugLog } from '../debug-log.ts';
import type { JsonObject } from '../metadata-fields.ts';
import { textOf } from './json-lists.ts';
import { MalformedBodyError, type MalformedBodyCode } from './malformed-body.ts';

/** The service then holds earlier items itself, so the call of a result may rightly be missing here. */
export const continuesStoredResponse = (body: JsonObject): boolean =>
  Boolean(body.previous_response_id ?? body.conversation);

/**
 * Does not ask whether the service holds earlier items. For such a request it would drop outputs
 * whose calls are rightly absent, so a caller has to consult continuesStoredResponse first.
 */
export function repairResponsesHistoryInPlace(input: unknown[]): {
  synthesizedCallIds: number;
  droppedOrphans: number;
} {
  const { known, synthesizedCallIds } = nameCalls(input);
  let droppedOrphans = 0;
  // Walks backwards because splice shifts later entries down; going forwards, the entry after a
  // removed one would be skipped.
  for (let index = input.length - 1; index >= 0; index--) {
    const item = input[index];
    if (!isRecord(item) || item.type !== 'function_call_output') continue;
    const id = textOf(item.call_id);
    // An output without an id reads as '', which is never among the known ids, so it is dropped
    // too.
    if (known.has(id)) continue;
    input.splice(index, 1);
    droppedOrphans++;
    debugLog(
      `[OpenAI Responses Repair] Dropped orphan function_call_output at input[${index}] (call_id=${JSON.stringify(id)})`,
    );
  }
  return { synthesizedCallIds, droppedOrphans };
}

function nameCalls(input: unknown[]): { known: Set<string>; synthesizedCallIds: number } {
  const known = new Set<string>();
  let synthesizedCallIds = 0;
  for (const [index, item] of input.entries()) {
    if (!isRecord(item) || item.type !== 'function_call') continue;
    if (!textOf(item.call_id)) {
      const name = typeof item.name === 'string' ? item.name : 'unknown';
      const hash = typeof item.arguments === 'string' ? hashShortString(item.arguments) : '0';
      // The position keeps two calls with the same name and arguments apart. A call that stays in
      // its place with the same content gets the same id in the next request.
      item.call_id = `repaired_${index}_${name}_${hash}`;
      synthesizedCallIds++;
      debugLog(`[OpenAI Responses Repair] Synthesized call_id "${item.call_id}" for input[${index}] (name=${name})`);
    }
    known.add(textOf(item.call_id));
  }
  return { known, synthesizedCallIds };
}

/** Only makes ids repeatable from one request to the next. */
export function hashShortString(text: string): string {
  let hash = 5381;
  // `| 0` keeps the value within 32 signed bits, and it may turn negative, hence Math.abs below.
  // From 5381, 'a' (97) gives 5381 · 33 + 97 = 177670.
  for (let index = 0; index < text.length; index++) hash = (hash * 33 + text.charCodeAt(index)) | 0;
  return Math.abs(hash).toString(36);
}

export function validateOpenAiResponsesBody(body: JsonObject): void {
  if (!Array.isArray(body.input)) return;
  const known = new Set<string>();
  for (const [index, item] of (body.input as unknown[]).entries()) {
    if (!isRecord(item)) continue;
    // The bracket is left open on purpose: the checks either close it or first add the call_id.
    const at = `input[${index}] (type=${String(item.type)}`;
    if (item.type === 'function_call') checkCall(at, item, known);
    if (item.type === 'function_call_output') checkOutput(at, item, known, continuesStoredResponse(body));
  }
}

function checkCall(at: string, item: JsonObject, known: Set<string>): void {
  const id = textOf(item.call_id);
  if (!id) refuse('missing_call_id', `${at}) missing call_id`);
  if (known.has(id)) refuse('duplicate_tool_call_id', `${at}) reuses call_id "${id}"`);
  known.add(id);
  if (!textOf(item.name).trim()) refuse('empty_tool_name', `${at}, call_id="${id}") has empty name`);
}

function checkOutput(at: string, item: JsonObject, known: Set<string>, mayContinue: boolean): void {
  const id = textOf(item.call_id);
  if (!id) refuse('missing_call_id', `${at}) missing call_id`);
  // A continued response excuses an unknown call, but not a missing call_id, which was refused
  // just before.
  if (mayContinue || known.has(id)) return;
  refuse('orphaned_function_call_output', `${at}) references unknown call_id "${id}"`);
}

function refuse(code: MalformedBodyCode, detail: string): never {
  throw new MalformedBodyError('openai-responses', code, detail);
}
