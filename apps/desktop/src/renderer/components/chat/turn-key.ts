import type { Turn } from '@velto/ui';

const PREFIXES = { user: 'user', system: 'system', 'auth-request': 'auth', 'question-request': 'question' } as const;

/** One stable name for each drawn turn; a user message keeps its id while it is confirmed. */
export const getTurnKey = (turn: Turn): string =>
  turn.type === 'assistant' ? `turn-${turn.turnId}-${turn.timestamp}` : `${PREFIXES[turn.type]}-${turn.message.id}`;
