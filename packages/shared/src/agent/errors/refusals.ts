import type { RecoveryAction, TypedError } from './typed-error.ts';

export const COMPACT: RecoveryAction = { key: 'c', label: 'Compact', command: '/compact' };

export const CONTEXT_FULL = {
  code: 'invalid_request',
  title: 'Context Window Exceeded',
  message: 'The conversation has grown larger than the model can handle.',
  details: ['Run /compact to summarize history and free up context', 'Or start a new conversation to keep going'],
  actions: [COMPACT],
  canRetry: false,
} as const satisfies TypedError;

export const DECLINED = {
  code: 'invalid_request',
  title: 'Message Declined',
  message: "The model's safeguards declined this message. Rephrase it, or choose another model.",
  actions: [],
  canRetry: false,
} as const satisfies TypedError;
