import { readFile } from 'node:fs/promises';
import type { Message } from '@velto/core/index';
import { asksTheUser } from '@velto/core/message-rules';
import type { AgentAttachment, QuestionRequest } from '@velto/shared/agent/backend/types';
import type { NeedsUser, PendingPlanExecution } from '@velto/shared/protocol/sessions';
import type { SessionEngine } from '../engine.ts';
import { monotonic } from '../clock.ts';
import { addToDraft } from '../records/add-to-draft.ts';
import { besidesCommands, createMessage, isCommand, isFinalReply, sinceCleared } from '../records/message-records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { SendRequest } from '../turns/inbox.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

type Engine = Pick<SessionEngine, 'sessions' | 'events' | 'history' | 'inbox' | 'interruptions' | 'modes'>;

export const PLAN_APPROVAL_MESSAGE = 'Plan approved, please execute.';

const STILL_UNANSWERED =
  'This is not from the user. They have neither approved your latest plan nor answered your latest question; ask again where you need that.';

const ANSWERED_PLAN =
  'The plan that the user has read and answers here. Where its file says something else, this text holds:';
/** "Accept plan" stays on it, and yet what the user writes next is most likely about something new. */
const FORGOTTEN_PLAN =
  'You had proposed this plan before the user cleared your memory. Unless they accept it here, leave it alone:';

type Listener = (session: ManagedSession, status: NeedsUser) => void;

/** After a restart a question lives only in its message; it can be answered all the same. */
const openQuestions = ({ messages }: ManagedSession): Message[] =>
  messages.filter(({ questionStatus }) => questionStatus === 'pending');

/** Plans and questions: they end the running turn, and the user's answer starts the next one. */
export class UserRequests {
  readonly #engine: Engine;
  readonly #listeners = new Set<Listener>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  onNeedsUser(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  notifyNeedsUser(session: ManagedSession, status: NeedsUser): void {
    for (const listener of this.#listeners) listener(session, status);
  }

  /** A turn's end says nothing while the session itself still waits for an answer or a sign-in. */
  settleNeedsUser(session: ManagedSession): void {
    if (!session.pendingQuestionRequest && !session.pendingAuthRequest) this.notifyNeedsUser(session, null);
  }

  async planSubmitted(session: ManagedSession, planPath: string): Promise<void> {
    let content: string;
    try {
      content = await readFile(planPath, 'utf8');
    } catch (error) {
      return sessionLogger().error('Failed to read plan file:', error);
    }
    const call = session.messages.find(
      ({ toolName, toolStatus }) => toolName?.includes('SubmitPlan') && toolStatus === 'executing',
    );
    const result = 'Plan submitted for review';
    if (call?.toolUseId) {
      Object.assign(call, { toolStatus: 'completed', content: result, toolResult: result });
      const { toolUseId, toolName, turnId, parentToolUseId, timestamp } = call;
      const fields = { toolUseId, toolName, result, isError: false, turnId, parentToolUseId, timestamp };
      this.#engine.events.emit(session, 'tool_result', fields);
    }
    const id = `plan-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
    const message = { ...createMessage('plan', content, { planPath }), id, timestamp: monotonic() };
    await this.#engine.history.tellWhenSaved(session, () => {
      session.messages.push(message);
      this.#engine.events.emit(session, 'plan_submitted', { message });
      this.#engine.interruptions.handOff(session, 'plan_submitted');
    });
  }

  questionAsked(session: ManagedSession, request: QuestionRequest): void {
    const { requestId, question, options = [], allowFreeText = options.length === 0 } = request;
    sessionLogger().info(`Question in session ${session.id}: ${question.slice(0, 80)}`);
    this.cancelOpenQuestions(session);
    const message = createMessage('question-request', question, {
      questionRequestId: requestId,
      questionText: question,
      questionOptions: options.length ? options : undefined,
      questionAllowFreeText: allowFreeText,
      questionStatus: 'pending',
    });
    void this.#engine.history.tellWhenSaved(session, () => {
      session.messages.push(message);
      session.pendingQuestionRequest = request;
      this.#engine.interruptions.handOff(session, 'question_asked');
      this.notifyNeedsUser(session, 'awaiting-answer');
      this.#engine.events.emit(session, 'question_request', { message, request });
    });
  }

  /** The user has gone on to something else, or the agent asks anew. */
  cancelOpenQuestions(session: ManagedSession): void {
    for (const question of openQuestions(session)) this.#closeQuestion(session, question, '', true);
  }

  #closeQuestion(session: ManagedSession, question: Message, answer: string, cancelled: boolean): void {
    question.questionStatus = cancelled ? 'cancelled' : 'answered';
    question.questionAnswer = cancelled ? undefined : answer;
    session.pendingQuestionRequest = undefined;
    this.settleNeedsUser(session);
    const requestId = question.questionRequestId ?? '';
    this.#engine.events.emit(session, 'question_answered', { requestId, answer, cancelled });
    this.#engine.history.persist(session);
  }

  getOpenQuestion(session: ManagedSession): QuestionRequest | undefined {
    this.#engine.history.ensureLoaded(session);
    const asked = openQuestions(session).at(-1);
    return (
      asked && {
        requestId: asked.questionRequestId ?? '',
        sessionId: session.id,
        question: asked.content,
        options: asked.questionOptions,
        allowFreeText: asked.questionAllowFreeText ?? false,
      }
    );
  }

  /** Settles when the answer is stored; the turn that it starts reports by events. */
  async answerQuestion(sessionId: string, answer: string, cancelled = false, requestId?: string): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (session) this.#engine.history.ensureLoaded(session);
    const question =
      session &&
      openQuestions(session).findLast(
        ({ questionRequestId }) => requestId === undefined || questionRequestId === requestId,
      );
    if (!session || !question) {
      return sessionLogger().warn(`Cannot answer question - no pending question for session ${sessionId}`);
    }
    this.#closeQuestion(session, question, answer, cancelled);
    const text = cancelled
      ? 'The user dismissed the question without answering. Continue as best you can without their input.'
      : `The user answered your question with: ${answer}`;
    await this.resume(session, { message: text, purpose: 'answer' });
  }

  /** Sends a message on the user's behalf and settles once it is stored. */
  resume(session: ManagedSession, request: Omit<SendRequest, 'onAck'>): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#engine.inbox.send(session.id, { ...request, onAck: () => resolve() }).then(resolve, reject);
    });
  }

  /**
   * A message of another agent, or the end of a flow. The agent would else take it for the user's yes to its plan, or
   * for their answer.
   */
  async report(session: ManagedSession, message: string, attachments?: AgentAttachment[]): Promise<void> {
    const { history } = this.#engine;
    await history.readAhead(session);
    history.ensureLoaded(session);
    const last = besidesCommands(session.messages).findLast((other) => other.role === 'user' || asksTheUser(other));
    const options = last && asksTheUser(last) ? { context: STILL_UNANSWERED } : undefined;
    return this.resume(session, { message, attachments, options });
  }

  isAwaitingPlan(session: ManagedSession): boolean {
    const { isProcessing, pendingPlanExecution, messages, messagesLoaded, lastMessageRole } = session;
    if (isProcessing) return false;
    if (pendingPlanExecution?.executionDispatched === false) return true;
    if (!messagesLoaded) return lastMessageRole === 'plan';
    const said = besidesCommands(messages);
    return said.findLast((message) => message.role === 'user' || isFinalReply(message))?.role === 'plan';
  }

  getLastPlan(session: ManagedSession): Message | undefined {
    this.#engine.history.ensureLoaded(session);
    return session.messages.findLast(({ role }) => role === 'plan');
  }

  /** The answer only of a turn that came to its end: what cuts a turn off leaves something else as its last message. */
  getWorkAfterPause(session: ManagedSession): { answer?: string } | undefined {
    this.#engine.history.ensureLoaded(session);
    const { isProcessing } = session;
    const messages = besidesCommands(session.messages);
    const last = messages.at(-1);
    if (!last || last.role === 'plan') return undefined;
    if (!messages.some(asksTheUser)) return undefined;
    if (isProcessing || openQuestions(session).length > 0) return {};
    return last.role === 'assistant' && !last.isIntermediate ? { answer: last.content } : undefined;
  }

  async acceptPlan(sessionId: string): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return sessionLogger().warn(`acceptPlan: session ${sessionId} not found`);
    if (session.permissionMode === 'safe') this.#engine.modes.set(session, 'allow-all');
    await this.resume(session, { message: PLAN_APPROVAL_MESSAGE, purpose: 'plan_approval' });
  }

  /**
   * The plan that a message answers, for the agent. It would otherwise look it up in its file, above all after a
   * compaction, and that can have changed since the user said yes.
   */
  planAnsweredBy(session: ManagedSession, { messageId, options }: QueuedSend): string | undefined {
    const last = session.messages.findLast(
      ({ id, role, content, isQueued }) =>
        role === 'plan' || (role === 'user' && id !== messageId && !isQueued && !isCommand(content)),
    );
    if (last?.role !== 'plan' || options?.hidden) return undefined;
    const isKnown = sinceCleared(session.messages).includes(last);
    return `${isKnown ? ANSWERED_PLAN : FORGOTTEN_PLAN}\n\n<plan>\n${last.content}\n</plan>`;
  }

  // An accepted plan that waits for the conversation to be compacted.

  async setPendingPlan(session: ManagedSession, planPath: string, draftInputSnapshot: string): Promise<void> {
    await this.#savePlan(session, {
      planPath,
      draftInputSnapshot,
      awaitingCompaction: true,
      executionDispatched: false,
    });
  }

  async markCompactionComplete(session: ManagedSession): Promise<void> {
    const plan = this.getPendingPlan(session);
    if (plan?.awaitingCompaction) await this.#savePlan(session, { ...plan, awaitingCompaction: false });
  }

  /**
   * Its compaction failed or was stopped, and a later one must not set it off. What the user wrote to it goes back to
   * the composer. The turn's end saves the session.
   */
  dropUncompactedPlan(session: ManagedSession): void {
    const { pendingPlanExecution: plan, id, isDeleted } = session;
    if (!plan?.awaitingCompaction) return;
    session.pendingPlanExecution = undefined;
    if (isDeleted || !plan.draftInputSnapshot) return;
    addToDraft(this.#engine, id, [plan.draftInputSnapshot]).catch((error: unknown) =>
      sessionLogger().error("An accepted plan's note was not saved:", error),
    );
  }

  /** True for the one caller that may send the plan. */
  async markPlanDispatched(session: ManagedSession): Promise<boolean> {
    const plan = this.getPendingPlan(session);
    if (!plan || plan.awaitingCompaction || plan.executionDispatched) return false;
    await this.#savePlan(session, { ...plan, executionDispatched: true });
    return true;
  }

  async clearPendingPlan(session: ManagedSession): Promise<void> {
    await this.#savePlan(session, undefined);
  }

  getPendingPlan(session: ManagedSession): PendingPlanExecution | null {
    this.#engine.history.ensureLoaded(session);
    const plan = session.pendingPlanExecution;
    return plan ? { ...plan, executionDispatched: plan.executionDispatched === true } : null;
  }

  #savePlan(session: ManagedSession, plan: PendingPlanExecution | undefined): Promise<void> {
    this.#engine.history.ensureLoaded(session);
    session.pendingPlanExecution = plan;
    return this.#engine.history.save(session);
  }
}
