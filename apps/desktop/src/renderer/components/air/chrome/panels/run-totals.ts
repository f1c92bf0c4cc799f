import { activeNodeTitle, chatNodeOf, chatTitleFromPrompt, findBlock, isLive } from '@velto/shared/air/spec';
import type { AirCanvas, AirRunRecord } from '@velto/shared/air/types';

export interface RunTotal {
  /** Of the chat, or of a block that stands alone. */
  id: string;
  title: string;
  runs: number;
  ms: number;
  cost: number;
  /** The last of its blocks that has run and is still on the canvas. */
  blockId?: string;
}

export const costOf = ({ costUsd = 0, toolCostUsd = 0 }: AirRunRecord): number => costUsd + toolCostUsd;

/** What each chat has cost in all its runs, the dearest first; also what was run over or has gone since. */
export function totalRuns(runs: readonly AirRunRecord[], canvas: AirCanvas): RunTotal[] {
  const totals = new Map<string, RunTotal>();
  for (const run of runs) {
    const { blockId, prompt, ms } = run;
    const block = findBlock(canvas, blockId);
    const chat = chatNodeOf(canvas, blockId);
    const id = chat?.id ?? blockId;
    const title = chat || block ? activeNodeTitle(chat, block) : chatTitleFromPrompt(prompt);
    const before = totals.get(id) ?? { id, title, runs: 0, ms: 0, cost: 0 };
    totals.set(id, {
      ...before,
      runs: before.runs + 1,
      ms: before.ms + ms,
      cost: before.cost + costOf(run),
      blockId: block && isLive(block) ? blockId : before.blockId,
    });
  }
  return [...totals.values()].toSorted((a, b) => b.cost - a.cost || b.runs - a.runs);
}
