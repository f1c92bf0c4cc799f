import { setMaxListeners } from 'node:events';
import type { AssistantMessage, UserMessage } from '@earendil-works/pi-ai';
import type { AgentSession, AgentSessionEvent } from '@earendil-works/pi-coding-agent';
import { SILENCE_MS } from '@velto/shared/agent/backend/silence';
import { isRefusedRequest } from '@velto/shared/agent/pi/turn/errors';
import type { PiEvent, PiPrompt } from '@velto/shared/agent/pi/protocol';
import { toolMetadataStore } from '@velto/shared/interceptor-common';
import { messageOf } from '@velto/shared/utils/message-of';
import { send } from './channel.ts';
import type { ToolAliases } from './tool-aliases.ts';

/** One prompt, from its first event to "agent_settled", through all retries and compactions. */
export class Run {
  readonly prompt: PiPrompt;
  readonly #session: AgentSession;
  readonly #aliases: ToolAliases;
  readonly #stop = new AbortController();
  /** Told only with the next event: until then the conversation has no entry for this message. */
  #heldMessage: AssistantMessage | undefined;
  #isHandedOff = false;
  /** What the user wrote meanwhile. The library has it only once the model is sure to be asked again. */
  #steering: string | undefined;
  #handedOver: UserMessage | undefined;
  #silence: NodeJS.Timeout | undefined;

  constructor(session: AgentSession, prompt: PiPrompt, aliases: ToolAliases) {
    this.#aliases = aliases;
    this.#session = session;
    this.prompt = prompt;
    // Every call of a batch of tools listens for the stop.
    setMaxListeners(0, this.#stop.signal);
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** `onEvent` hears every event of the library before it is passed on. Never rejects. */
  async perform(onEvent: () => void): Promise<void> {
    const { message, images } = this.prompt;
    const unsubscribe = this.#session.subscribe((event) => {
      if (event.type !== 'message_update') onEvent();
      this.#relay(event);
    });
    try {
      // Without the option "/name" and "!ls" would be taken as the library's commands.
      if (!this.signal.aborted) await this.#session.prompt(message, { images, expandPromptTemplates: false });
      await this.#session.waitForIdle();
      this.#releaseMessage();
    } catch (error) {
      this.#emit({
        type: 'message_end',
        message: { content: '', stopReason: 'error', errorMessage: messageOf(error) },
      });
    }
    unsubscribe();
    clearTimeout(this.#silence);
    this.#session.clearQueue();
    this.#emit({ type: 'agent_settled' });
  }

  steer(message: string): void {
    this.#steering = message;
  }

  stop(): void {
    this.#stop.abort();
    this.#steering = undefined;
    this.#session.clearQueue();
    void this.#session.abort();
  }

  /** The library ends by itself only when every tool of the batch asked for it. */
  stopAfterTools(): void {
    this.#isHandedOff = true;
  }

  #relay(event: AgentSessionEvent): void {
    this.#releaseMessage();
    clearTimeout(this.#silence);
    if (isModelAwaited(event)) this.#silence = setTimeout(() => this.#emit({ type: 'model_silent' }), SILENCE_MS);
    switch (event.type) {
      case 'agent_start':
        // A stop that came while the prompt was being prepared found nothing to end.
        return this.signal.aborted ? this.stop() : undefined;
      case 'turn_end':
        if (this.#isHandedOff) return this.stop();
        return event.toolResults.length > 0 ? this.#handOverSteering() : undefined;
      case 'message_update': {
        const update = event.assistantMessageEvent;
        return update.type === 'text_delta' ? this.#emit({ type: 'text_delta', delta: update.delta }) : undefined;
      }
      case 'message_end':
        if (event.message.role === 'assistant') this.#heldMessage = event.message;
        else if (event.message === this.#handedOver) this.#emit({ type: 'steering_read' });
        return;
      case 'tool_execution_start': {
        const { type, toolCallId, args } = event;
        const toolName = this.#aliases.hostNameOf(event.toolName);
        return this.#emit({ type, toolCallId, toolName, args, toolMetadata: toolMetadataStore.get(toolCallId) });
      }
      case 'tool_execution_end': {
        // Calls beside the one that asks the user would go on unseen, and no stop would reach them.
        if (this.#isHandedOff) this.stop();
        const { type, toolCallId, isError } = event;
        return this.#emit({ type, toolCallId, isError, result: withoutImages(event.result) });
      }
      case 'compaction_start':
        return this.#emit({ type: event.type });
      case 'compaction_end':
        return this.#emit({ type: event.type, aborted: event.aborted, errorMessage: event.errorMessage });
      case 'auto_retry_start':
        // A local server names an unknown model "api_error", which the library takes for a passing fault. Its wait for
        // the next try begins right after this event.
        if (isRefusedRequest(event.errorMessage)) return queueMicrotask(() => this.#session.abortRetry());
        return this.#emit({ type: event.type, errorMessage: event.errorMessage });
      case 'agent_end':
        return this.#emit({ type: event.type, willRetry: event.willRetry });
    }
  }

  /** At once: the library looks for messages right after this event. */
  #handOverSteering(): void {
    if (!this.#steering) return;
    const content = [{ type: 'text' as const, text: this.#steering }];
    this.#steering = undefined;
    this.#handedOver = { role: 'user', content, timestamp: Date.now() };
    this.#session.agent.steer(this.#handedOver);
  }

  #releaseMessage(): void {
    if (!this.#heldMessage) return;
    const { content, stopReason, errorMessage, usage } = this.#heldMessage;
    this.#heldMessage = undefined;
    this.#emit({
      type: 'message_end',
      message: { content: content.filter(({ type }) => type === 'text'), stopReason, errorMessage, usage },
      entryId: this.#session.sessionManager.getLeafId() ?? undefined,
      contextWindow: this.#session.model?.contextWindow,
    });
  }

  #emit(event: PiEvent): void {
    send({ type: 'event', id: this.prompt.id, event });
  }
}

/** Whether the model has the word after this event; a running tool or a question to the user may take any time. */
function isModelAwaited(event: AgentSessionEvent): boolean {
  if (event.type === 'turn_start' || event.type === 'message_update') return true;
  if (event.type !== 'message_start' && event.type !== 'message_end') return false;
  return event.message.role === (event.type === 'message_start' ? 'assistant' : 'user');
}

/** The chat shows only a result's text. */
function withoutImages(result: { content?: { type: string }[] } | undefined) {
  return result && { content: result.content?.filter(({ type }) => type === 'text') };
}
