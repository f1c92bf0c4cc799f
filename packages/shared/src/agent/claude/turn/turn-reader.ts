import { quote, say, tell } from '../../../i18n/say.ts';
import type { AgentEvent, ToolResultEvent, TurnUsage } from '../../backend/events.ts';
import type { PendingSourceActivationRestart } from '../../backend/types.ts';
import { SourceActivationDrainController } from '../../managers/source-activation-drain.ts';
import { MODEL_SILENT } from '../../backend/silence.ts';
import { isRefusedKey } from './api-retry.ts';
import type { ClaudeEventAdapter } from './event-adapter.ts';
import type { SDKMessage, SDKResultMessage } from '../sdk-types.ts';
import { SILENCE, withSilences } from './silence.ts';
import { messageTokens, wholeInput } from './turn-usage.ts';

interface TurnReaderHost {
  adapter: ClaudeEventAdapter;
  consumePendingRestart(): PendingSourceActivationRestart | null;
  /** Switches on the source that a failed call needed, if there is one. */
  activateSourceOf(result: ToolResultEvent, activated: string | null): Promise<ToolResultEvent>;
  /** The conversation was compacted or cleared: what the model had read is gone. */
  onForgotten(): void;
  /** The program goes on with another model, also in later turns, since the chosen one has declined a message. */
  onModelReplaced(model: string): void;
  /** The SDK's usage is that of the whole conversation. */
  ownUsage(usage: TurnUsage, ownInput: number): TurnUsage;
}

export type TurnEnd = 'result' | 'cut-off' | 'source-activated' | 'not-resumable' | 'key-refused';

const NOT_RESUMABLE = /No conversation found with session ID|No message found with message\.uuid/;

const isFailedResume = (message: SDKMessage) =>
  message.type === 'result' && message.subtype !== 'success' && NOT_RESUMABLE.test(message.errors?.join(' ') ?? '');

const isError = (event: AgentEvent) => event.type === 'error' || event.type === 'typed_error';

/** The replacement of a sub-agent's model is only for one answer. */
const replacementIn = (message: SDKMessage) =>
  message.type === 'system' && message.subtype === 'model_refusal_fallback' && message.scope !== 'local'
    ? message.fallback_model
    : undefined;

/** After a batch of tool results the model answers with a new message of its own. */
const startsNextAnswer = (message: SDKMessage) =>
  message.type === 'stream_event' && message.event.type === 'message_start' && !message.parent_tool_use_id;

/** Turns one turn's messages into its events and says how the turn ended. */
export async function* readTurn(
  messages: AsyncIterable<SDKMessage>,
  host: TurnReaderHost,
): AsyncGenerator<AgentEvent, TurnEnd> {
  const drain = new SourceActivationDrainController('batch-boundary');
  let hasError = false;
  let ownInput = 0;
  let end: TurnEnd = 'cut-off';
  for await (const message of withSilences(messages)) {
    if (message === SILENCE) {
      yield MODEL_SILENT;
      continue;
    }
    if (isFailedResume(message)) return 'not-resumable';
    if (isRefusedKey(message)) return 'key-refused';
    if (message.type === 'conversation_reset') host.onForgotten();
    const replacement = replacementIn(message);
    if (replacement) host.onModelReplaced(replacement);
    const activated = startsNextAnswer(message) ? drain.shouldFireAtBoundary() : null;
    if (activated) {
      yield activated;
      return 'source-activated';
    }
    let events = await host.adapter.adapt(message);
    if (message.type === 'result') {
      events = withFailure(message, events, hasError);
      ownInput = wholeInput(messageTokens(message.usage));
      end = 'result';
    }
    for (const told of events) {
      const event = told.type === 'tool_result' ? await host.activateSourceOf(told, drain.capturedSlug) : told;
      hasError ||= isError(event);
      const isCaptured = drain.observe(event, host.consumePendingRestart);
      if (!isCaptured && event.type === 'info' && event.statusType === 'compaction_complete') host.onForgotten();
      yield event.type === 'complete' && event.usage ? completed(host.ownUsage(event.usage, ownInput)) : event;
    }
  }
  const activated = drain.shouldFireAtBoundary();
  if (!activated) return end;
  yield activated;
  return 'source-activated';
}

/** A command such as "/cost" asks no model; its zeros would read as an empty context. */
function completed(usage: TurnUsage): AgentEvent {
  const isUsed = usage.inputTokens > 0 || usage.outputTokens > 0 || (usage.costUsd ?? 0) > 0;
  return isUsed ? { type: 'complete', usage } : { type: 'complete' };
}

/** The SDK calls a turn successful whose call of the model failed. */
function withFailure(result: SDKResultMessage, events: AgentEvent[], hasError: boolean): AgentEvent[] {
  if (result.subtype !== 'success' || !result.is_error || hasError) return events;
  const message = result.result ? quote(result.result) : say('engine.turn.modelUnreachable');
  return [{ type: 'error', ...tell({ message }) }, ...events];
}
