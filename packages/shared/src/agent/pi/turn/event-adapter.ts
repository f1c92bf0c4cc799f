import { failedWith, refusedWith } from '@velto/core/refusal';
import { type EngineText, say, tell } from '../../../i18n/say.ts';
import { toolMetadataStore } from '../../../interceptor-common.ts';
import { BaseEventAdapter } from '../../backend/base-event-adapter.ts';
import { compacted, COMPACTING } from '../../backend/memory-notices.ts';
import { MODEL_SILENT } from '../../backend/silence.ts';
import type { AgentEvent, TurnUsage } from '../../backend/types.ts';
import {
  SESSION_TOOL_PREFIX,
  type PiAssistantMessage,
  type PiEvent,
  type PiUsage,
  type ToolInput,
} from '../protocol.ts';
import { normalizeToolInput, resolveToolName, TOOL_DISPLAY_NAMES } from '../tools/tool-names.ts';

type EventOf<Type> = Extract<PiEvent, { type: Type }>;

const textOrNothing = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

const textsOf = (parts: { type: string; text?: string }[]) =>
  parts.flatMap(({ type, text }) => (type === 'text' && text ? [text] : []));

export const extractTextFromMessage = ({ content }: PiAssistantMessage): string =>
  typeof content === 'string' ? content : textsOf(content).join('');

export function extractToolResult(result: unknown, isError: boolean): string {
  const nothing = isError ? 'Tool execution failed' : 'Success';
  if (result === undefined || result === null) return nothing;
  if (typeof result === 'string') return result;
  const { content } = result as { content?: unknown };
  return Array.isArray(content) ? textsOf(content).join('\n') || nothing : JSON.stringify(result);
}

interface AdapterOptions {
  getMiniModel(): string | undefined;
  toErrorEvent(text: string): AgentEvent;
}

/**
 * Turns the server's events into an agent's. A turn ends at "agent_settled", not at "agent_end": after a failed run
 * the server may try again or compact and go on, so a failure is held until nothing can mend it any more.
 */
export class PiEventAdapter extends BaseEventAdapter {
  readonly #options: AdapterOptions;
  readonly #calls = new Map<string, { toolName: string; input: ToolInput }>();
  #subTurnCounter = 0;
  #heldError: string | undefined;
  #isCutOff = false;
  /** What a failed attempt has said. Windows write the next attempt over it. */
  #begun: AgentEvent | undefined;
  #usage: TurnUsage | undefined;

  constructor(options: AdapterOptions) {
    super('pi-event');
    this.#options = options;
  }

  protected onTurnStart(): void {
    this.#calls.clear();
    this.#subTurnCounter = 0;
    this.#heldError = undefined;
    this.#isCutOff = false;
    this.#begun = undefined;
    this.#usage = undefined;
  }

  get #subTurnId(): string {
    return `${this.currentTurnId ?? 'unknown'}__m${this.#subTurnCounter}`;
  }

  *adaptEvent(event: PiEvent): Generator<AgentEvent> {
    switch (event.type) {
      case 'text_delta':
        return yield { type: 'text_delta', text: event.delta, turnId: this.#subTurnId };
      case 'message_end':
        return yield* this.#messageEnd(event);
      case 'tool_execution_start':
        return yield this.#toolStart(event);
      case 'tool_execution_end': {
        const { toolCallId, result, isError } = event;
        const { toolName, input } = this.#calls.get(toolCallId) ?? {};
        // The library reports a refusal like a failure of the tool.
        const refusal = this.consumeBlockReason(toolCallId);
        const text = refusal ? refusedWith(refusal) : failedWith(extractToolResult(result, isError));
        return yield { ...this.createToolResult(toolCallId, toolName, text, isError), input };
      }
      case 'auto_retry_start':
        return yield { type: 'status', ...tell({ message: retryNotice(event.errorMessage) }), isRetry: true };
      case 'model_silent':
        return yield MODEL_SILENT;
      case 'compaction_start':
        return yield COMPACTING;
      case 'compaction_end':
        if (event.errorMessage) this.#heldError = event.errorMessage;
        if (event.errorMessage || event.aborted) return;
        // The size of what is left is known only with the next answer.
        if (this.#usage) this.#usage = { ...this.#usage, inputTokens: 0 };
        return yield compacted('engine.notice.compactedToFit');
      case 'agent_settled':
        if (this.#begun) yield this.#begun;
        if (this.#heldError) yield this.#options.toErrorEvent(this.#heldError);
        // No mere notice: a flow would hand the half answer on as a whole one.
        else if (this.#isCutOff) yield { type: 'error', ...tell({ message: say('engine.notice.cutOff') }) };
        return yield { type: 'complete', ...(this.#usage && { usage: this.#usage }) };
    }
  }

  /** The end of a turn that is stopped: what the model was asked until then is paid for. */
  endEarly(): AgentEvent[] {
    return this.#usage ? [{ type: 'complete', usage: this.#usage }] : [];
  }

  *#messageEnd({ message, entryId, contextWindow }: EventOf<'message_end'>): Generator<AgentEvent> {
    const { stopReason, errorMessage, usage } = message;
    const hasFailed = stopReason === 'error';
    this.#isCutOff = stopReason === 'length';
    this.#heldError = hasFailed ? errorMessage || 'No response from provider' : undefined;
    const text = extractTextFromMessage(message);
    const isIntermediate = hasFailed || stopReason === 'toolUse';
    const said = text
      ? ({ type: 'text_complete', text, isIntermediate, turnId: this.#subTurnId, sdkMessageUuid: entryId } as const)
      : this.#begun;
    this.#begun = hasFailed ? said : undefined;
    if (said && !hasFailed) yield said;
    this.#subTurnCounter += 1;
    if (!usage || usage.input + usage.output === 0) return;
    this.#usage = addUsage(this.#usage, usage, contextWindow);
    yield { type: 'usage_update', usage: { inputTokens: this.#usage.inputTokens, contextWindow } };
  }

  #toolStart({ toolCallId, toolName: rawName, args, toolMetadata }: EventOf<'tool_execution_start'>): AgentEvent {
    const toolName = resolveToolName(rawName);
    const { _intent, _displayName, ...given } = args ?? {};
    const input = normalizeToolInput(toolName, given);
    const miniModel = this.#options.getMiniModel();
    if (toolName === `${SESSION_TOOL_PREFIX}call_llm` && miniModel) input.model ??= miniModel;
    this.#calls.set(toolCallId, { toolName, input });
    const metadata = toolMetadata ?? this.#storedMetadata(toolCallId);
    const intent = textOrNothing(metadata?.intent ?? _intent);
    const displayName = textOrNothing(metadata?.displayName ?? _displayName) ?? TOOL_DISPLAY_NAMES.get(toolName);
    return this.createToolStart(toolCallId, toolName, input, intent, displayName);
  }

  /** Some APIs name a call by two ids; the interceptor knows the first. */
  #storedMetadata(toolCallId: string) {
    const [first = toolCallId] = toolCallId.split('|');
    return toolMetadataStore.get(toolCallId, this.sessionDir) ?? toolMetadataStore.get(first, this.sessionDir);
  }
}

function retryNotice(error: string): EngineText {
  if (/\b429\b|rate.?limit/i.test(error)) return say('engine.retry.rateLimit');
  if (/overloaded/i.test(error)) return say('engine.retry.overloaded');
  return /\b5\d\d\b/.test(error) ? say('engine.retry.serverError') : say('engine.retry.unreachable');
}

/** The input is that of the latest call, which tells how full the context is; all calls are paid for. */
function addUsage(before: TurnUsage | undefined, usage: PiUsage, contextWindow: number | undefined): TurnUsage {
  const { input, output, cacheRead = 0, cacheWrite = 0, cost } = usage;
  const outputTokens = (before?.outputTokens ?? 0) + output;
  return {
    inputTokens: input + cacheRead + cacheWrite,
    outputTokens,
    cacheReadTokens: cacheRead,
    cacheCreationTokens: cacheWrite,
    costUsd: (before?.costUsd ?? 0) + (cost?.total ?? 0),
    contextWindow,
    runInputTokens: (before?.runInputTokens ?? 0) + input,
    runOutputTokens: outputTokens,
    runCacheReadTokens: (before?.runCacheReadTokens ?? 0) + cacheRead,
    runCacheCreationTokens: (before?.runCacheCreationTokens ?? 0) + cacheWrite,
  };
}
