import { isHandoffTool } from '@velto/shared/sessions/handoff-tools';
import type { PermissionRequest, QuestionRequest, SessionError, SessionEvent } from '@velto/shared/protocol/sessions';
import type { Prompts } from '../prompts/index.ts';
import { formatQuestion } from '../prompts/questions.ts';
import type { NotedIds } from '../stores/noted-ids.ts';
import type { Outbox } from './outbox.ts';
import { ProgressView } from './progress-view.ts';
import type { RunEvent, RunView } from './run-view.ts';
import { StreamingView } from './streaming-view.ts';

const MAX_ERROR_LENGTH = 500;
const STARTS = new Set<SessionEvent['type']>(['user_message', 'turn_started', 'text_delta', 'tool_start']);
/** Of the agent's notices, those without which "/clear" empties its memory unseen, and a refused command seems lost. */
const TOLD_NOTICES = new Set<string | undefined>(['memory_cleared', 'command_refused']);
const STOPPED = '⏹ Stopped before the agent had finished answering.';
const DELETED = '⏹ The session was deleted before the agent had finished answering.';
const WORDLESS_END = '✅ Done. The agent had nothing to say.';
const CREDENTIALS_NOTICE =
  '🔐 Credentials are required to continue. Open the desktop app to review and submit them securely.';

const ANSWERS = new Set<SessionEvent['type']>(['error', 'typed_error', 'interrupted', 'credential_request']);

/** Whether nobody waits for a word of the agent any more. */
function isAnswer(event: SessionEvent): boolean {
  if (event.type === 'text_complete') return !event.parentToolUseId && event.text.trim() !== '';
  if (event.type === 'complete') return event.isHandedOff === true;
  return event.type === 'info' ? TOLD_NOTICES.has(event.statusType) : ANSWERS.has(event.type);
}

const isHelpers = (event: SessionEvent): boolean => 'parentToolUseId' in event && !!event.parentToolUseId;

function errorLine(error: string | SessionError): string {
  const text = typeof error === 'string' ? error : [error.title, error.message].filter(Boolean).join(': ');
  return `❌ ${text.replace(/\s+/g, ' ').trim().slice(0, MAX_ERROR_LENGTH).toWellFormed()}`;
}

/** Turns the events of a session into what one of its chats is sent. */
export class Renderer {
  readonly #outbox: Outbox;
  readonly #prompts: Prompts;
  #run?: RunView;
  readonly #awaitingAnswer: NotedIds;
  /** Also before the agent has said or done anything. */
  #isAtWork = false;
  /** What to say when the turn of somebody's message ends without a word: the chat would wait on. */
  #wordlessEnd?: string;
  /** Whether its chat was shown what waited when it joined. */
  isUpToDate = false;
  #askedId?: string;
  /** When the latest plan or question was sent, by the platform's clock. */
  #askedAt = 0;
  readonly #unseenRequests = new Set<object>();
  /** The request that the outbox has come to. */
  #arriving?: object;

  constructor(outbox: Outbox, prompts: Prompts, awaitingAnswer: NotedIds) {
    this.#outbox = outbox;
    this.#prompts = prompts;
    this.#awaitingAnswer = awaitingAnswer;
  }

  /** A plan or question was sent later than that, or still waits: what people wrote then is no answer to it. */
  hasAskedSince(timestamp: number): boolean {
    const mayBeRead = this.#outbox.isSending ? this.#arriving : undefined;
    return timestamp < this.#askedAt || [...this.#unseenRequests].some((request) => request !== mayBeRead);
  }

  /** What a message of ours says, unless it is of what the agent said or asked last. */
  earlierTextIn(messageId: string): string | undefined {
    return this.#outbox.texts.earlierIn(messageId);
  }

  handle(event: SessionEvent): void {
    // After a stop, what is written while the agent winds down gets no "complete" before its own turn.
    if (event.type === 'user_message' && event.status === 'processing') this.#isAtWork = false;
    const wasAtWork = this.#isAtWork;
    if (isAnswer(event)) this.#wordlessEnd = undefined;
    if (STARTS.has(event.type) && !isHelpers(event)) this.#begin();
    switch (event.type) {
      case 'text_delta':
      case 'text_complete':
      case 'tool_start':
      case 'tool_result':
        return this.#show(event);
      case 'user_message':
        // A message that waited starts its turn with no "complete" for the turn before, which can have been its own: one
        // that has switched on a source begins anew.
        if (event.status === 'processing') {
          if (this.#wordlessEnd === WORDLESS_END) this.#wordlessEnd = undefined;
          this.#endRun('finish');
        }
        // A message that the running turn takes in may be told of only after its answer.
        if (event.status === 'processing' || !wasAtWork) this.#wordlessEnd = WORDLESS_END;
        this.#outbox.texts.setAsking(false);
        return this.#outbox.texts.beginTurn();
      case 'turn_started':
        return this.#outbox.texts.beginTurn();
      case 'complete':
        if (event.isDeleted) return void this.cutOff(DELETED);
        this.#endRun('finish');
        return this.#end();
      case 'error':
      case 'typed_error':
        this.#endRun('abandon');
        return this.#post(errorLine(event.error));
      case 'interrupted':
        // An interruption without a message makes way for another answer.
        return event.message && void this.cutOff(STOPPED);
      case 'info':
        if (this.#wordlessEnd && event.statusType === 'compaction_complete') this.#wordlessEnd = event.message;
        return TOLD_NOTICES.has(event.statusType) ? this.#post(event.message) : undefined;
      case 'permission_request':
        this.#run?.makeWay?.();
        return this.#prompts.permissions.post(this.#outbox, event.request);
      case 'plan_submitted':
        return this.#request(() => this.#prompts.plans.post(this.#outbox, event.message));
      case 'question_request':
        return this.#ask(event.request);
      case 'credential_request':
      case 'auth_request':
        return this.#post(CREDENTIALS_NOTICE);
    }
  }

  /** What the agent waits for already, for a chat that joins in the middle. */
  showOpen(requests: PermissionRequest[], question?: QuestionRequest): void {
    this.isUpToDate = true;
    for (const request of requests) this.#prompts.permissions.post(this.#outbox, request);
    if (question) this.#ask(question);
  }

  /** Ends a run of which no more will be heard, also one of the last start. Settles when the chat was told. */
  async cutOff(notice: string): Promise<void> {
    if (!this.#isAwaited) return;
    this.#wordlessEnd = undefined;
    this.#endRun('finish');
    this.#end(notice);
    await this.#outbox.settled;
  }

  /** `onTold` is not called where that was given up. */
  tell(notice: string, onTold?: () => void): void {
    this.#outbox.enqueue(async () => {
      await this.#outbox.send(notice);
      onTold?.();
    });
  }

  /** Also while the run of a task works, whose steps have sessions of their own. */
  setAwaited(isAwaited: boolean): void {
    if (isAwaited) this.#awaitingAnswer.add(this.#outbox.binding.id);
    else this.#awaitingAnswer.delete(this.#outbox.binding.id);
  }

  dispose(): void {
    this.#endRun('abandon');
    this.#outbox.close();
  }

  get #isAwaited(): boolean {
    return this.#awaitingAnswer.has(this.#outbox.binding.id);
  }

  #begin(): void {
    // Who has stopped the agent waits no longer, whatever still comes of its answer.
    if (this.#isAtWork) return;
    this.#isAtWork = true;
    this.#awaitingAnswer.add(this.#outbox.binding.id);
  }

  /** The chat waits until all that was said before has reached it. */
  #end(notice?: string): void {
    this.#isAtWork = false;
    this.#outbox.enqueue(async () => {
      if (notice && this.#isAwaited) await this.#outbox.send(notice);
      if (!this.#isAtWork) this.#awaitingAnswer.delete(this.#outbox.binding.id);
    });
  }

  #show(event: RunEvent): void {
    // A helper may work on after the answer. It would open a bubble, and the next answer would take that one's place.
    if (isHelpers(event) && (event.type === 'text_complete' || !this.#run)) return;
    // What such a tool leads to says all there is to say.
    if (event.type === 'tool_start' && isHandoffTool(event.toolName)) return;
    const { responseMode } = this.#outbox.binding.config;
    this.#run ??=
      responseMode === 'streaming'
        ? new StreamingView(this.#outbox)
        : new ProgressView(this.#outbox, { hasBubble: responseMode === 'progress' });
    this.#run.handle(event);
  }

  #endRun(how: 'finish' | 'abandon'): void {
    const wordlessEnd = how === 'finish' ? this.#wordlessEnd : undefined;
    if (!this.#run && wordlessEnd) this.#post(wordlessEnd);
    this.#run?.[how](wordlessEnd);
    this.#run = this.#wordlessEnd = undefined;
  }

  #ask(question: QuestionRequest): void {
    // A question that was asked while the chat joined comes both ways.
    if (question.requestId === this.#askedId) return;
    this.#askedId = question.requestId;
    this.#request(() => this.#post(formatQuestion(question)));
  }

  #request(post: () => void): void {
    const request = {};
    this.#outbox.texts.setAsking(true);
    this.#unseenRequests.add(request);
    this.#outbox.enqueue(async () => void (this.#arriving = request));
    post();
    void this.#outbox.settled.then(() => {
      this.#unseenRequests.delete(request);
      this.#askedAt = this.#outbox.lastSentAt ?? 0;
    });
  }

  #post(text: string): void {
    this.#outbox.enqueue(() => this.#outbox.send(text));
  }
}
