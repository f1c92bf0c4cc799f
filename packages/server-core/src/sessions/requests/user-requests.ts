import type { Message } from '@velto/core/index';
import { asksTheUser } from '@velto/core/message-rules';
import type { QuestionRequest } from '@velto/shared/agent/backend/types';
import type { PendingPlanExecution, SourceAuthResult } from '@velto/shared/protocol/sessions';
import { addToDraft } from '../records/add-to-draft.ts';
import { besidesCommands, isCommand, isFinalReply, sinceCleared } from '../records/message-records.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

const ANSWERED_PLAN =
  'The plan that the user has read and answers here. Where its file says something else, this text holds:';
/** "Accept plan" stays on it, and yet what the user writes next is most likely about something new. */
const FORGOTTEN_PLAN =
  'You had proposed this plan before the user cleared your memory. Unless they accept it here, leave it alone:';

/** After a restart a question lives only in its message; it can be answered all the same. */
const openQuestions = ({ messages }: ManagedSession): Message[] =>
  messages.filter(({ questionStatus }) => questionStatus === 'pending');

/** What waits in a session for its user: plans, questions and sign-ins. */
export class UserRequests {
  readonly #engine: SessionRecords;

  constructor(engine: SessionRecords) {
    this.#engine = engine;
  }

  /** A turn's end says nothing while the session itself still waits for an answer or a sign-in. */
  settleNeedsUser(session: ManagedSession): void {
    const { pendingQuestionRequest, pendingAuthRequest } = session;
    if (!pendingQuestionRequest && !pendingAuthRequest) this.#engine.signals.raise('needsUser', session, null);
  }

  /** The user has gone on to something else, or the agent asks anew. */
  cancelOpenQuestions(session: ManagedSession): void {
    for (const question of openQuestions(session)) this.#closeQuestion(session, question, '', true);
  }

  /** The last one, where the caller names none. False when no such question waits. */
  answer(session: ManagedSession, answer: string, cancelled: boolean, requestId?: string): boolean {
    this.#engine.history.ensureLoaded(session);
    const question = openQuestions(session).findLast(
      ({ questionRequestId }) => requestId === undefined || questionRequestId === requestId,
    );
    if (question) this.#closeQuestion(session, question, answer, cancelled);
    return question !== undefined;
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

  cancelOpenSignIns(session: ManagedSession): void {
    for (const card of session.messages.filter(({ authStatus }) => authStatus === 'pending')) {
      this.closeSignIn(session, card, { requestId: card.authRequestId ?? '', success: false, cancelled: true });
    }
  }

  closeSignIn(session: ManagedSession, card: Message, result: Omit<SourceAuthResult, 'sourceSlug'>): void {
    const { requestId, success, cancelled, error, said, email, workspace } = result;
    card.authStatus = success ? 'completed' : cancelled ? 'cancelled' : 'failed';
    Object.assign(card, { authError: error, said, authEmail: email, authWorkspace: workspace });
    this.#engine.events.emit(session, 'auth_completed', {
      requestId,
      success,
      cancelled,
      error,
      said,
      email,
      workspace,
    });
    session.pendingAuthRequest = undefined;
    this.settleNeedsUser(session);
    this.#engine.history.persist(session);
  }

  /** The user has gone on to something else; a run would wait for ever. */
  cancelAll(session: ManagedSession): void {
    this.cancelOpenQuestions(session);
    this.cancelOpenSignIns(session);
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
