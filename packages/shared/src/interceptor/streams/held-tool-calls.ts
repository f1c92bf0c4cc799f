import { randomUUID } from 'node:crypto';
import { isRecord } from '../../utils/is-record.ts';
import { textOf } from '../adapters/json-lists.ts';
import { debugLog } from '../debug-log.ts';
import { parseObject, stripMetadataFieldsFromRawJson, takeMetadata, type JsonObject } from '../metadata-fields.ts';

interface TrackedToolCall {
  id: string;
  name: string;
  type: string;
  choiceIndex: number;
  /** The index under which the service sends this call's pieces; some give several calls the same one. */
  sentIndex: unknown;
  /** The index under which the receiver gets it: it merges calls that share one. */
  toolIndex: number;
  arguments: string;
  /** Some relays send the arguments under the index after the call's own, as whole objects. */
  shiftedArgs: string[];
  /** The members of the chunk in which the call began, without its choices. */
  envelope: JsonObject;
}

/** The tool calls of one streamed reply, from their first piece until they are given out. */
export class HeldToolCalls {
  #calls: TrackedToolCall[] = [];
  #usedIndexes = new Set<string>();
  #usedIds = new Set<string>();

  get size(): number {
    return this.#calls.length;
  }

  add(chunk: JsonObject, choiceIndex: number, piece: JsonObject): void {
    const called = isRecord(piece.function) ? piece.function : {};
    const id = textOf(piece.id);
    const name = textOf(called.name);
    const text = isRecord(called.arguments) ? JSON.stringify(called.arguments) : textOf(called.arguments);
    const siblings = this.#calls.filter((call) => call.choiceIndex === choiceIndex);
    let call = findCall(siblings, piece.index, id);
    if (!call && (id || name)) call = this.#begin(chunk, choiceIndex, piece.index);
    if (call) {
      call.id ||= id;
      call.name ||= name;
      call.type ||= textOf(piece.type);
      call.arguments += text;
      return;
    }
    const latest = siblings.at(-1);
    if (latest) addShifted(latest, text);
    else if (text) debugLog('[OpenAI SSE] Dropped arguments that belong to no tool call');
  }

  /** Ends the holding of one choice's calls, or of all, and gives a chunk for each. */
  take(choiceIndex?: number): JsonObject[] {
    const isTaken = (call: TrackedToolCall) => choiceIndex === undefined || call.choiceIndex === choiceIndex;
    const taken = this.#calls.filter(isTaken);
    this.#calls = this.#calls.filter((call) => !isTaken(call));
    return taken.map((call) => toChunk(call, this.#idOf(call)));
  }

  /**
   * Without an id of its own a call's result could never be matched to it, and the model would call again and again.
   */
  #idOf({ id }: TrackedToolCall): string {
    const own = id && !this.#usedIds.has(id) ? id : `call_${randomUUID()}`;
    this.#usedIds.add(own);
    return own;
  }

  #begin(chunk: JsonObject, choiceIndex: number, sentIndex: unknown): TrackedToolCall {
    let toolIndex = typeof sentIndex === 'number' ? sentIndex : 0;
    while (this.#usedIndexes.has(`${choiceIndex}:${toolIndex}`)) toolIndex++;
    this.#usedIndexes.add(`${choiceIndex}:${toolIndex}`);
    const { choices: _choices, usage: _usage, ...envelope } = chunk;
    const call: TrackedToolCall = {
      id: '',
      name: '',
      type: '',
      choiceIndex,
      sentIndex,
      toolIndex,
      arguments: '',
      shiftedArgs: [],
      envelope,
    };
    this.#calls.push(call);
    return call;
  }
}

/**
 * A piece belongs to the call of its id, else to the last one of its index, unless it names another id. Some services
 * give several calls one id; such a call is told by its own index, when the one before has all its arguments.
 */
function findCall(calls: TrackedToolCall[], index: unknown, id: string): TrackedToolCall | undefined {
  const isOpen = (call: TrackedToolCall) => call.sentIndex === index || !parseObject(call.arguments);
  const sameId = id ? calls.findLast((call) => call.id === id && isOpen(call)) : undefined;
  return sameId ?? calls.findLast((call) => call.sentIndex === index && !(id && call.id));
}

function addShifted(call: TrackedToolCall, text: string): void {
  const last = call.shiftedArgs.at(-1);
  if (last === undefined || (last.trimEnd().endsWith('}') && parseObject(last))) call.shiftedArgs.push(text);
  else call.shiftedArgs[call.shiftedArgs.length - 1] = last + text;
}

function toChunk(call: TrackedToolCall, id: string): JsonObject {
  const entry = {
    index: call.toolIndex,
    id,
    type: call.type || 'function',
    function: { name: call.name, arguments: finalArguments(id, call) },
  };
  const choice = { index: call.choiceIndex, delta: { tool_calls: [entry] }, finish_reason: null };
  return { ...call.envelope, choices: [choice] };
}

function finalArguments(id: string, call: TrackedToolCall): string {
  const texts = [call.arguments, ...call.shiftedArgs].filter((text) => text.trim());
  // What can't be read goes on as it came, so that the agent tells the model about it.
  return takeMetadata(id, call.name, merge(texts)) ?? stripMetadataFieldsFromRawJson(texts.join(''));
}

function merge(texts: string[]): string {
  if (texts.length === 1) return texts[0]!;
  const objects = texts.map(parseObject);
  const isWhole = objects.every((object) => object !== undefined);
  return isWhole ? JSON.stringify(Object.assign({}, ...objects)) : texts.join('');
}
