import { useAtomValue } from 'jotai';
import { useMemo } from 'react';
import { kanbanColumnColorsAtom } from '../atoms/board.ts';

export interface KanbanColumnColor {
  solid: string;
  /** Mixed with transparent, so that it suits light and dark themes. */
  tint: string;
  onAccent: string;
}

/** In the order of the board. */
export const DEFAULT_KANBAN_COLUMN_COLORS = { todo: '#6366f1', 'in-progress': '#f59e0b', done: '#10b981' };

export const makeColumnColor = (solid: string): KanbanColumnColor => ({
  solid,
  tint: `color-mix(in srgb, ${solid} 6%, transparent)`,
  onAccent: '#ffffff',
});

export function useKanbanColumnColors(): ReadonlyMap<string, KanbanColumnColor> {
  const overrides = useAtomValue(kanbanColumnColorsAtom);
  return useMemo(() => {
    const columns = Object.entries(DEFAULT_KANBAN_COLUMN_COLORS);
    return new Map(columns.map(([id, fallback]) => [id, makeColumnColor(overrides[id] || fallback)]));
  }, [overrides]);
}
