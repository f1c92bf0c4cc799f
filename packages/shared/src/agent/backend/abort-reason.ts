/** Why a turn was stopped; the text is what travels. */
export const AbortReason = {
  UserStop: 'user_stop',
  PlanSubmitted: 'plan_submitted',
  AuthRequest: 'auth_request',
  QuestionAsked: 'question_asked',
  Redirect: 'redirect',
  SourceActivated: 'source_activated',
  Timeout: 'timeout',
  InternalError: 'internal_error',
} as const;

export type AbortReason = (typeof AbortReason)[keyof typeof AbortReason];
export type BackendAbortReason = AbortReason;

const HANDOFF_REASONS: ReadonlySet<AbortReason> = new Set(['plan_submitted', 'auth_request', 'question_asked']);

/** Control passes to the user; nothing failed. */
export const isHandoff = (reason: AbortReason | undefined) => reason !== undefined && HANDOFF_REASONS.has(reason);
