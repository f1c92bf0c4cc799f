/*
 * Translates the program's JSON records, one at a time and in order, into agent events. Text is
 * streamed as it comes and gathered in a passage, which a tool call closes as intermediate; the
 * result then yields only what was said after the last such passage. The difficulty is that the
 * program repeats a passage as a whole behind its pieces, so a text equal to the passage is held
 * back until the next record shows what it was. The text state is cleared for each turn, while the
 * conversation's id stays for resuming.
 */
import { attempt } from '@velto/core/attempt';
import { failedWith } from '@velto/core/refusal';
import { quote, say, tell } from '../../i18n/say.ts';
import { BaseEventAdapter } from '../backend/base-event-adapter.ts';
import type { AgentEvent, TurnUsage } from '../backend/types.ts';

type Fields = Record<string, unknown>;

/** Any other kind is its own name, with a capital. */
const TOOL_NAMES: ReadonlyMap<string, string> = new Map(
  Object.entries({ list: 'Ls', shell: 'Bash', terminal: 'Bash', search: 'Grep', todo: 'TodoWrite' }),
);

export const asRecord = (value: unknown): Fields | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;

/**
 * Undefined also for valid JSON that is no object, such as a bare string or an array.
 */
export function parseRecord(text: string): Fields | undefined {
  return attempt(() => asRecord(JSON.parse(text)));
}

export function usageOf(event: Fields): TurnUsage | undefined {
  const usage = asRecord(event.usage);
  if (!usage) return undefined;
  // Missing or unreadable counts become 0. Cache counts of 0 are left out of the usage altogether.
  const count = (name: string) => Number(usage[name]) || 0;
  return {
    inputTokens: count('inputTokens'),
    outputTokens: count('outputTokens'),
    ...(count('cacheReadTokens') > 0 && { cacheReadTokens: count('cacheReadTokens') }),
    ...(count('cacheWriteTokens') > 0 && { cacheCreationTokens: count('cacheWriteTokens') }),
  };
}

function textOf(event: Fields): string {
  const content = asRecord(event.message)?.content;
  const parts = Array.isArray(content) ? content.map(asRecord) : [];
  // A part without a type counts as text; parts of other types add nothing.
  return parts.map((part) => ((part?.type ?? 'text') === 'text' ? (part?.text ?? '') : '')).join('');
}

/** Turns the command-line agent's stream into an agent's events. */
export class CursorEventAdapter extends BaseEventAdapter {
  #cursorSessionId: string | undefined;
  /**
   * Everything said in the turn, across tool calls. It stands in for a result that brings no text.
   */
  #streamedText = '';
  /** Since the last tool call. */
  #passage = '';
  /** All that was said before a tool call, with which the result begins as well. */
  #saidBetween = '';
  /** What came last and says all of the passage again: the next event tells whether it was a piece of it. */
  #repetition = '';

  constructor() {
    super('cursor-event');
  }

  protected onTurnStart(): void {
    this.#streamedText = this.#saidBetween = this.#passage = this.#repetition = '';
  }

  getCursorSessionId(): string | undefined {
    return this.#cursorSessionId;
  }

  *adaptEvent(event: Fields): Generator<AgentEvent> {
    // Taken out before the event is looked at, and given back to the text only by another
    // assistant event. After "ha", "ha", " ha" the second "ha" is released as a piece; if a tool
    // call or the result comes instead, it was the repeated whole and is dropped.
    const repetition = this.#repetition;
    this.#repetition = '';
    switch (event.type) {
      case 'system':
        if (typeof event.session_id === 'string') this.#cursorSessionId = event.session_id;
        return;
      case 'user':
      case 'thinking':
        return;
      case 'assistant': {
        // Must come before the comparison below, which needs the passage with the held piece in
        // it.
        yield* this.#grow(repetition);
        const text = textOf(event);
        // Behind its pieces a passage comes once more as a whole.
        if (text !== this.#passage) return yield* this.#grow(text);
        this.#repetition = text;
        return;
      }
      case 'tool_call':
        // Closes the text before the tool's event, so that they appear in the order they happened.
        // The event for the tool's completion usually finds the passage empty and adds nothing.
        yield* this.#endPassage();
        return yield* this.#toolCall(event);
      case 'result':
        return yield* this.#result(event);
      default:
        this.log.warn(`Unknown Cursor event type: ${String(event.type)}`);
    }
  }

  *#grow(text: string): Generator<AgentEvent> {
    this.#passage += text;
    this.#streamedText += text;
    if (text) yield { type: 'text_delta', text };
  }

  *#endPassage(): Generator<AgentEvent> {
    const text = this.#passage;
    this.#passage = '';
    if (!text.trim()) return;
    // Skipped for a passage of mere whitespace, which is not reported here and so stays part of
    // what the result may still show.
    this.#saidBetween = this.#streamedText;
    yield { type: 'text_complete', text, isIntermediate: true };
  }

  /**
   * The tool's kind is in the key: "shellToolCall" gives "shell" and so "Bash", while
   * "readToolCall" is not in the map and gives "Read". A call without such a key yields nothing.
   */
  *#toolCall(event: Fields): Generator<AgentEvent> {
    const [key, value] =
      Object.entries(asRecord(event.tool_call) ?? {}).find(([name]) => name.endsWith('ToolCall')) ?? [];
    const payload = asRecord(value);
    if (!key || !payload) return;
    const kind = key.slice(0, -'ToolCall'.length);
    const toolName = TOOL_NAMES.get(kind) ?? kind.charAt(0).toUpperCase() + kind.slice(1);
    // An id can have more lines behind it; only the first is used, so that start and result carry
    // the same one.
    const [id = ''] = String(event.call_id ?? payload.toolCallId ?? '').split('\n');
    const input = asRecord(payload.args) ?? {};
    if (event.subtype === 'started') yield this.createToolStart(id.trim(), toolName, input);
    if (event.subtype !== 'completed') return;
    const result = asRecord(payload.result);
    const outcome = result?.success ?? result?.error ?? payload.result ?? {};
    const text = failedWith(typeof outcome === 'string' ? outcome : JSON.stringify(outcome));
    // An object without "success" is an error: { error: 'refused' } gives the text "refused" and
    // isError true. A result that is no object is not taken for one.
    const isError = result !== undefined && !('success' in result);
    yield { ...this.createToolResult(id.trim(), toolName, text, isError), input };
  }

  *#result(event: Fields): Generator<AgentEvent> {
    const whole = typeof event.result === 'string' ? event.result : this.#streamedText;
    // With "Let me see." said before a tool call, "Let me see.haha ha" leaves "haha ha". A result
    // that doesn't begin that way is kept whole.
    const text = whole.startsWith(this.#saidBetween) ? whole.slice(this.#saidBetween.length) : whole;
    if (event.is_error === true) {
      yield { type: 'error', ...tell({ message: text ? quote(text) : say('engine.cursor.reportedError') }) };
    } else if (text) yield { type: 'text_complete', text };
    const usage = usageOf(event);
    // Follows an error as well, since this event ends the turn.
    yield { type: 'complete', ...(usage && { usage }) };
  }
}
