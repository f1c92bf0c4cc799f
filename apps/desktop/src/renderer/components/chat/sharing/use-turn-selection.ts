/*
 * Keeps the keys of the picked turns and shares the messages behind them. An empty set means that
 * picking has begun with nothing chosen yet, which is different from undefined.
 */
import type { Turn } from '@velto/ui';
import { useCallback, useState } from 'react';
import type { Session } from '../../../../shared/types.ts';
import { toggled } from '../../../lib/toggled.ts';
import { getTurnKey, getTurnMessageIds } from '../turn-key.ts';
import { shareMessages } from './share.ts';

export type TurnSelection = ReturnType<typeof useTurnSelection>;

/** The turns that the user picks to share; `selected` is absent while nobody picks. */
export function useTurnSelection(session: Session, turns: Turn[]) {
  const [selected, setSelected] = useState<ReadonlySet<string>>();
  const start = useCallback(() => setSelected(new Set()), []);
  const cancel = useCallback(() => setSelected(undefined), []);
  // The default lets a toggle begin the picking by itself, without `start`.
  const toggle = useCallback((key: string) => setSelected((known = new Set()) => new Set(toggled(known, key))), []);
  const share = async () => {
    const ids = new Set(turns.filter((turn) => selected?.has(getTurnKey(turn))).flatMap(getTurnMessageIds));
    // Filtering the session's own list keeps the messages in its order, whatever the order of the
    // picks.
    const messages = session.messages.filter(({ id }) => ids.has(id));
    // If nothing was shared, the picks stay for another try.
    if (await shareMessages(session.id, 'selection', messages)) cancel();
  };
  return { selected, start, cancel, toggle, share };
}
