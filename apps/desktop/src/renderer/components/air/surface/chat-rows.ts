import type { AirCanvas, AirGroup } from '@velto/shared/air/spec';
import { cardsOf, isStarred } from '../plane/cards.ts';
import type { AirOutputs } from '../state/canvas-answers.ts';
import { promptTitle } from './search-entries.ts';

export interface ChatRow {
  group: AirGroup;
  title: string;
  running: boolean;
  starred: boolean;
  lastAnswer: string;
  lastRan: number;
  /** Absent when it is unknown: old records hold the totals of a session, and not every model has a price. */
  costUsd?: number;
}

const WORKING = new Set(['running', 'awaiting-auth', 'queued']);

/** The chats that hold the query: starred ones first, then the most recently run. */
export function chatRows(canvas: AirCanvas, outputs: AirOutputs, query: string, untitled: string): ChatRow[] {
  const rows = cardsOf(canvas, outputs).flatMap(({ group, blocks }): ChatRow[] => {
    if (!group) return [];
    const costs = blocks.flatMap(({ usage }) => (usage?.perRun ? (usage.costUsd ?? 0) + (usage.toolCostUsd ?? 0) : []));
    const row = {
      group,
      title: group.name?.trim() || promptTitle(blocks[0]?.prompt) || untitled,
      running: blocks.some(({ status }) => WORKING.has(status)),
      starred: isStarred(blocks),
      lastAnswer: outputs[blocks.at(-1)?.id ?? ''] ?? '',
      lastRan: Math.max(...blocks.map(({ ranAt = 0 }) => ranAt)),
      costUsd: costs.reduce((sum, cost) => sum + cost, 0) || undefined,
    };
    return [row];
  });
  const wanted = query.trim().toLowerCase();
  return rows
    .filter(({ title, lastAnswer }) => [title, lastAnswer].some((text) => text.toLowerCase().includes(wanted)))
    .toSorted((a, b) => Number(b.starred) - Number(a.starred) || b.lastRan - a.lastRan);
}
