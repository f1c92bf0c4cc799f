import type { SessionEvent } from '@velto/shared/protocol/sessions';
import type { GatewayContext } from '../context.ts';
import { PermissionPrompts } from './permission-prompts.ts';
import { PlanPrompts } from './plan-prompts.ts';
import { Questions } from './questions.ts';

/** What agents have asked in chats and still wait for. None of it outlives the process. */
export class Prompts {
  readonly permissions: PermissionPrompts;
  readonly plans: PlanPrompts;
  readonly questions: Questions;

  constructor(context: GatewayContext) {
    this.permissions = new PermissionPrompts(context);
    this.plans = new PlanPrompts(context);
    this.questions = new Questions(context.sessions);
  }

  onSessionEvent(event: SessionEvent): void {
    const { sessionId } = event;
    if (event.type === 'info' && event.statusType === 'compaction_complete') void this.plans.onCompacted(sessionId);
    if (event.type === 'question_answered' || event.type === 'session_deleted') this.questions.forget(sessionId);
    if (event.type === 'user_message' || event.type === 'session_deleted') this.plans.withdraw(sessionId);
    this.permissions.sweep(sessionId);
  }
}
