/*
 * Keeps the permission requests and plans that chats can still answer with a button, and lets
 * session events retire them: a finished compaction starts an accepted plan, while a user message
 * or a deleted session withdraws waiting plans.
 */
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import type { GatewayContext } from '../context.ts';
import { PermissionPrompts } from './permission-prompts.ts';
import { PlanPrompts } from './plan-prompts.ts';

/** What agents have asked in chats and still wait for. None of it outlives the process. */
export class Prompts {
  readonly permissions: PermissionPrompts;
  readonly plans: PlanPrompts;

  constructor(context: GatewayContext) {
    this.permissions = new PermissionPrompts(context);
    this.plans = new PlanPrompts(context);
  }

  onSessionEvent(event: SessionEvent): void {
    const { sessionId } = event;
    if (event.type === 'info' && event.statusType === 'compaction_complete') void this.plans.onCompacted(sessionId);
    if (event.type === 'user_message' || event.type === 'session_deleted') this.plans.withdraw(sessionId);
    // Runs on every event type, since a request settled outside the chat produces no press here.
    this.permissions.sweep(sessionId);
  }
}
