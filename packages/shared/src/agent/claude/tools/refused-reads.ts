import { readFile } from 'node:fs/promises';
import type { ToolResultEvent } from '../../backend/events.ts';
import type { HookCallback, PostToolBatchToolCall, PreToolUseInput, ToolHookResult } from '../sdk-types.ts';

/** The model sees only the beginning of a longer text. Some of it goes to the words around. */
const MOST_CHARACTERS = 9000;
const REFUSAL = /^(?:<tool_use_error>)?This tool cannot read binary files/;

type Outcome = Pick<ToolResultEvent, 'result' | 'isError'>;

/**
 * For the chat, which would say of each document that it could not be read. What the model got instead can be known
 * before the refusal is heard, or after it.
 */
export class RefusedReads {
  readonly #outcomes = new Map<string, Outcome>();
  readonly #refusals = new Map<string, ToolResultEvent>();
  readonly #tell: (event: ToolResultEvent) => void;

  constructor(tell: (event: ToolResultEvent) => void) {
    this.#tell = tell;
  }

  /** What is told in place of a call's result. */
  settle(event: ToolResultEvent): ToolResultEvent {
    if (event.toolName !== 'Read' || !REFUSAL.test(event.result)) return event;
    const outcome = this.#outcomes.get(event.toolUseId);
    if (!outcome) this.#refusals.set(event.toolUseId, event);
    return { ...event, ...(outcome ?? { result: '', isError: false }) };
  }

  note(toolUseId: string, outcome: Outcome): void {
    const refusal = this.#refusals.get(toolUseId);
    if (refusal) this.#tell({ ...refusal, ...outcome });
    else this.#outcomes.set(toolUseId, outcome);
  }
}

const wasRefused = ({ tool_name, tool_response }: PostToolBatchToolCall) =>
  tool_name === 'Read' && typeof tool_response === 'string' && REFUSAL.test(tool_response);

/**
 * The Read tool refuses a document, or a picture of a rare kind, by its ending, before any hook can give it a copy to
 * read. So the model gets the copy afterwards: a short text itself, of any other its place.
 */
export const handOutCopies =
  (
    decide: (call: PreToolUseInput, signal: AbortSignal) => Promise<ToolHookResult>,
    reads: RefusedReads,
  ): HookCallback =>
  async (input, _toolUseId, { signal }) => {
    if (input.hook_event_name !== 'PostToolBatch' || signal.aborted) return { continue: true };
    const { tool_calls: calls, ...context } = input;
    const notes: string[] = [];
    let left = MOST_CHARACTERS;
    for (const { tool_name, tool_input, tool_use_id, tool_response } of calls.filter(wasRefused)) {
      const call: PreToolUseInput = { ...context, hook_event_name: 'PreToolUse', tool_name, tool_input, tool_use_id };
      const { file_path: path } = tool_input as { file_path: string };
      // It is as much a look at the file as any other, which the user may have to allow.
      const result = await decide(call, signal);
      const copy = result.hookSpecificOutput?.updatedInput?.file_path;
      if (!result.continue) notes.push(`${path}: ${result.reason}`);
      if (!result.continue || typeof copy !== 'string' || copy === path) {
        reads.note(tool_use_id, { result: result.reason ?? String(tool_response), isError: true });
        continue;
      }
      const text = copy.endsWith('.png') ? undefined : await readFile(copy, 'utf8');
      reads.note(tool_use_id, { result: text ?? '', isError: false });
      const isShort = text !== undefined && text.length <= left;
      if (isShort) left -= text.length;
      notes.push(isShort ? `The text of ${path}:\n\n${text}` : `Read ${copy} instead of ${path}. It holds the same.`);
    }
    if (notes.length === 0) return { continue: true };
    return { hookSpecificOutput: { hookEventName: 'PostToolBatch', additionalContext: notes.join('\n\n') } };
  };
