import type { Turn } from '@velto/ui';

const PREFIXES = { user: 'user', system: 'system', 'auth-request': 'auth', 'question-request': 'question' } as const;

/** One stable name for each drawn turn; a user message keeps its id while it is confirmed. */
export const getTurnKey = (turn: Turn): string =>
  turn.type === 'assistant' ? `turn-${turn.turnId}-${turn.timestamp}` : `${PREFIXES[turn.type]}-${turn.message.id}`;

export function getTurnMessageIds(turn: Turn): string[] {
  if (turn.type !== 'assistant') return [turn.message.id];
  const ids = [...turn.activities.map(({ messageId }) => messageId), turn.response?.messageId];
  return [...new Set(ids.filter((id) => id !== undefined))];
}

export const findTurnElement = (content: HTMLElement | null, key: string): HTMLElement | undefined =>
  content?.querySelector<HTMLElement>(`[data-turn-key="${CSS.escape(key)}"]`) ?? undefined;
