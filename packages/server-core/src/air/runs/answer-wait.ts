import type { Message } from '@velto/core/index';
import { isWordlessCommand } from '@velto/core/wordless-command';
import type { AirBlockUsage, AirWaitStatus } from '@velto/shared/air/spec';
import type { CompletionTokenUsage, SessionCompleteEvent } from '@velto/shared/protocol/sessions';
import { EngineError, say } from '@velto/shared/i18n/say';
import { answerOf, isPause } from '../../runs/ask-session.ts';
import { besidesCommands, lastFailure, noticeOfCommand } from '../../sessions/records/message-records.ts';
import type { AirHost } from '../host.ts';

export interface Answer {
  text: string;
  usage?: AirBlockUsage;
  /** The whole session as it stood at the end. */
  messages: Message[];
}

/** A run with questions or a plan is several turns, and cost what they all cost. */
function usageOf(turns: CompletionTokenUsage[], ms: number): AirBlockUsage | undefined {
  if (turns.length === 0) return undefined;
  const sum = (of: (turn: CompletionTokenUsage) => number | undefined) =>
    turns.reduce((total, turn) => total + (of(turn) ?? 0), 0);
  return {
    ms,
    inputTokens: sum((turn) => turn.runInputTokens),
    outputTokens: sum((turn) => turn.runOutputTokens),
    cachedTokens: sum((turn) => turn.runCacheReadTokens) || undefined,
    cacheCreationTokens: sum((turn) => turn.runCacheCreationTokens) || undefined,
    costUsd: sum((turn) => turn.runCostUsd),
    perRun: true,
  };
}

/** Waits for the answer to one message, through every question, sign-in and plan, for as long as it takes. */
export class AnswerWait {
  readonly #host: AirHost;
  readonly #sessionId: string;
  readonly #onStatus: (status: AirWaitStatus | 'running') => void;
  readonly #outcome = Promise.withResolvers<Answer | 'stopped'>();
  readonly #turns: CompletionTokenUsage[] = [];
  readonly #startedAt = Date.now();
  #plan: (Answer & { id: string }) | undefined;
  #isForCommand = false;

  constructor(host: AirHost, sessionId: string, onStatus: (status: AirWaitStatus | 'running') => void) {
    this.#host = host;
    this.#sessionId = sessionId;
    this.#onStatus = onStatus;
  }

  /** Rejects when there is no answer, with the reason. */
  async ask(message: string, context: string | undefined, signal: AbortSignal): Promise<Answer | 'stopped'> {
    const { promise, resolve, reject } = this.#outcome;
    this.#isForCommand = isWordlessCommand(message);
    const subscriptions = [
      this.#host.onSessionComplete((event) => {
        if (event.sessionId === this.#sessionId) this.#turnEnded(event).catch(reject);
      }),
      this.#host.onSessionNeedsUser(({ id }, status) => {
        if (id === this.#sessionId) this.#tell(status ?? 'running');
      }),
    ];
    signal.addEventListener('abort', () => resolve('stopped'));
    try {
      this.#host.sendMessage(this.#sessionId, message, null, null, { context }).catch(reject);
      return await promise;
    } finally {
      for (const unsubscribe of subscriptions) unsubscribe();
    }
  }

  /** A failure here must end this run, not the turn of the session that told us. */
  #tell(status: AirWaitStatus | 'running'): void {
    try {
      this.#onStatus(status);
    } catch (error) {
      this.#outcome.reject(error);
    }
  }

  async #turnEnded(event: SessionCompleteEvent): Promise<void> {
    const { reason, tokenUsage } = event;
    this.#plan = undefined;
    if (tokenUsage) this.#turns.push(tokenUsage);
    if (reason !== 'complete' && reason !== 'error') return this.#outcome.resolve('stopped');
    if (!this.#isForCommand && isPause(this.#host, this.#sessionId, true)) return;
    const { messages = [] } = (await this.#host.getSession(this.#sessionId)) ?? {};
    const usage = usageOf(this.#turns, Date.now() - this.#startedAt);
    const heard = this.#isForCommand ? messages : besidesCommands(messages);
    const last = heard.findLast(({ role }) => role === 'plan' || role === 'user');
    if (reason === 'complete' && last?.role === 'plan') {
      this.#plan = { id: last.id, text: last.content, usage, messages };
      return this.#tell('awaiting-answer');
    }
    const text = answerOf(event) || (reason === 'complete' && noticeOfCommand(heard));
    if (!text) {
      const failure = lastFailure(messages);
      throw new EngineError(failure?.words.trim() ? failure : say('engine.air.noAnswer'));
    }
    this.#outcome.resolve({ text, usage, messages });
  }

  /** Does nothing unless this very plan waits: a window shows the next one a moment late. */
  acceptPlan(planId: string): void {
    if (this.#plan?.id !== planId) return;
    this.#plan = undefined;
    this.#tell('running');
    this.#host.acceptPlan(this.#sessionId).catch(this.#outcome.reject);
  }

  /** Does nothing unless a plan waits. */
  endWithPlan(): void {
    if (this.#plan) this.#outcome.resolve(this.#plan);
  }
}
