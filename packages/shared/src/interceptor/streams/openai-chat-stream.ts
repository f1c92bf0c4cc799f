/*
 * Rewrites an OpenAI chat stream so that each call with arguments arrives as one chunk, without
 * the metadata fields. Pieces are collected in HeldToolCalls while the rest of their chunk passes
 * on. A call is given out at its choice's finish, at "[DONE]" or at the end of the stream,
 * whichever comes first; giving it out also removes it, so the later points can't repeat it.
 */
import { isRecord } from '../../utils/is-record.ts';
import { recordsOf } from '../adapters/json-lists.ts';
import { parseObject, type JsonObject } from '../metadata-fields.ts';
import { createLineTransform, dataLine, forDataLines, type LineProcessor } from './line-transform.ts';
import { HeldToolCalls } from './held-tool-calls.ts';

/** Holds the pieces of tool calls back and gives each call out whole, once; text passes at once. */
class OpenAiChatEvents implements LineProcessor {
  #held = new HeldToolCalls();

  line = forDataLines((data) => this.#process(data));

  end(rest: string): string {
    // The rest goes first, as it may bring the last piece of a held call.
    return (rest.startsWith('data: ') ? this.line(rest) : '') + this.#release();
  }

  #process(data: string): string {
    if (data === '[DONE]') return this.#release() + dataLine(data);
    // While calls are held every chunk is parsed, because a finish need not mention tool calls.
    if (this.#held.size === 0 && !data.includes('"tool_calls"')) return dataLine(data);
    const chunk = parseObject(data);
    const choices = recordsOf(chunk?.choices);
    if (!chunk || choices.length === 0) return dataLine(data);

    // Uses map before includes, since some() would stop at the first hit and leave the pieces of
    // later choices in place.
    const tookPieces = choices.map((choice) => this.#takePieces(chunk, choice)).includes(true);
    // The receiver stops reading at the finish, so the calls must come before it.
    const finished = choices.filter((choice) => choice.finish_reason).map(choiceIndex);
    const released = finished.map((index) => this.#release(index)).join('');
    if (!tookPieces) return released + dataLine(data);
    return released + (saysSomething(chunk, choices) ? dataLine(JSON.stringify(chunk)) : '');
  }

  #takePieces(chunk: JsonObject, choice: JsonObject): boolean {
    const { delta } = choice;
    if (!isRecord(delta) || !Array.isArray(delta.tool_calls)) return false;
    const others: unknown[] = [];
    for (const piece of delta.tool_calls as unknown[]) {
      // Calls of free text have no arguments to clean.
      if (!isRecord(piece) || piece.type === 'custom' || isRecord(piece.custom)) others.push(piece);
      else this.#held.add(chunk, choiceIndex(choice), piece);
    }
    // A list of free-text calls alone stays untouched, while an empty list counts as taken and is
    // removed.
    if (others.length === delta.tool_calls.length && others.length > 0) return false;
    if (others.length > 0) delta.tool_calls = others;
    else delete delta.tool_calls;
    return true;
  }

  #release(index?: number): string {
    return this.#held
      .take(index)
      .map((chunk) => dataLine(JSON.stringify(chunk)))
      .join('');
  }
}

const choiceIndex = (choice: JsonObject): number => (typeof choice.index === 'number' ? choice.index : 0);

/** Whether anything is left of a chunk whose tool calls were taken out. */
function saysSomething(chunk: JsonObject, choices: JsonObject[]): boolean {
  // Zero and false count as content; a chunk left with nulls and empty strings is not sent.
  const isLeft = (value: unknown) => value !== undefined && value !== null && value !== '';
  return (
    isLeft(chunk.usage) ||
    choices.some(({ index: _index, delta, ...rest }) => {
      const fields = isRecord(delta) ? Object.values(delta) : [];
      return [...fields, ...Object.values(rest)].some(isLeft);
    })
  );
}

/**
 * Each reply needs its own transform, since held calls belong to one stream.
 */
export const createOpenAiSseStrippingStream = (): TransformStream<Uint8Array, Uint8Array> =>
  createLineTransform(new OpenAiChatEvents());
