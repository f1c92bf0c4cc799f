import { useAtomValue } from 'jotai';
import { useMemo } from 'react';
import { kanbanColumnColorsAtom } from '../atoms/board.ts';

export interface KanbanColumnColor {
  solid: string;
  /** Mixed with transparent, so that it suits light and dark themes. */
  tint: string;
  /** A ground for text, and the text on it: white or black, whichever can be read. */
  accent: string;
  onAccent: string;
}

/** In the order of the board. */
export const DEFAULT_KANBAN_COLUMN_COLORS = { todo: '#6366f1', 'in-progress': '#f59e0b', done: '#10b981' };

/** White and black stand out equally at a luminance of 0.18. */
const WHITE_IF_DARK = [0.9505, 1, 1.089].map((white) => `clamp(0, (0.18 - y) * 100000, ${white})`).join(' ');

export function makeColumnColor(solid: string): KanbanColumnColor {
  const accent = `color-mix(in srgb, ${solid} 94%, black)`;
  const tint = `color-mix(in srgb, ${solid} 6%, transparent)`;
  return { solid, tint, accent, onAccent: `color(from ${accent} xyz ${WHITE_IF_DARK})` };
}

export function useKanbanColumnColors(): ReadonlyMap<string, KanbanColumnColor> {
  const overrides = useAtomValue(kanbanColumnColorsAtom);
  return useMemo(() => {
    const columns = Object.entries(DEFAULT_KANBAN_COLUMN_COLORS);
    return new Map(columns.map(([id, fallback]) => [id, makeColumnColor(overrides[id] || fallback)]));
  }, [overrides]);
}
