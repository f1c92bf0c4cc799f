import { readFile } from 'node:fs/promises';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import type { QuestionRequest } from '@velto/shared/agent/backend/types';
import { monotonic, createMessage } from '../records/message-records.ts';
import { setMode } from '../requests/permission-modes.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { handOff } from '../turns/interruptions.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import type { ManagedSession } from '../types.ts';

export const PLAN_APPROVAL_MESSAGE = 'Plan approved, please execute.';

/** Plans and questions: they end the running turn, and the user's answer starts the next one. */

export async function planSubmitted(engine: SessionTurns, session: ManagedSession, planPath: string): Promise<void> {
  let content: string;
  try {
    content = await readFile(fileForModel(planPath), 'utf8');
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
    engine.events.emit(session, 'tool_result', fields);
  }
  const id = `plan-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
  const message = { ...createMessage('plan', content, { planPath }), id, timestamp: monotonic() };
  await engine.history.tellWhenSaved(session, () => {
    session.messages.push(message);
    engine.events.emit(session, 'plan_submitted', { message });
    handOff(engine, session, 'plan_submitted');
  });
}

export function questionAsked(engine: SessionTurns, session: ManagedSession, request: QuestionRequest): void {
  const { requestId, question, options = [], allowFreeText = options.length === 0 } = request;
  sessionLogger().info(`Question in session ${session.id}: ${question.slice(0, 80)}`);
  engine.requests.cancelOpenQuestions(session);
  const message = createMessage('question-request', question, {
    questionRequestId: requestId,
    questionText: question,
    questionOptions: options.length ? options : undefined,
    questionAllowFreeText: allowFreeText,
    questionStatus: 'pending',
  });
  void engine.history.tellWhenSaved(session, () => {
    session.messages.push(message);
    session.pendingQuestionRequest = request;
    handOff(engine, session, 'question_asked');
    engine.signals.raise('needsUser', session, 'awaiting-answer');
    engine.events.emit(session, 'question_request', { message, request });
  });
}

/** Settles when the answer is stored; the turn that it starts reports by events. */
export async function answerQuestion(
  engine: SessionTurns,
  sessionId: string,
  answer: string,
  cancelled = false,
  requestId?: string,
): Promise<void> {
  const { sessions, requests, inbox } = engine;
  const session = sessions.get(sessionId);
  if (!session || !requests.answer(session, answer, cancelled, requestId)) {
    return sessionLogger().warn(`Cannot answer question - no pending question for session ${sessionId}`);
  }
  const message = cancelled
    ? 'The user dismissed the question without answering. Continue as best you can without their input.'
    : `The user answered your question with: ${answer}`;
  await inbox.resume(session, { message, purpose: 'answer' });
}

export async function acceptPlan(engine: SessionTurns, sessionId: string): Promise<void> {
  const session = engine.sessions.get(sessionId);
  if (!session) return sessionLogger().warn(`acceptPlan: session ${sessionId} not found`);
  if (session.permissionMode === 'safe') setMode(engine, session, 'allow-all');
  await engine.inbox.resume(session, { message: PLAN_APPROVAL_MESSAGE, purpose: 'plan_approval' });
}
