import {
  chatNodeOf,
  findBlock,
  isLive,
  withoutMentions,
  type AirCanvas,
  type AirMatchIn,
  type AirSearchHit,
} from '@velto/shared/air/spec';

const TITLE_LENGTH = 80;

export interface NodeHit {
  nodeId: string;
  /** Empty for a node without a name and a prompt. */
  title: string;
  goTo: string;
  where: AirMatchIn | undefined;
}

export const promptTitle = (prompt?: string): string => withoutMentions(prompt).trim().slice(0, TITLE_LENGTH);

/** One entry for each node, in the order of their first hits. A chat is entered where it goes on. */
export function nodeHits(canvas: AirCanvas, hits: readonly AirSearchHit[]): NodeHit[] {
  const entries = new Map<string, NodeHit>();
  for (const { blockId, found } of hits) {
    const group = chatNodeOf(canvas, blockId);
    const nodeId = group?.id ?? blockId;
    if (entries.has(nodeId)) continue;
    const blocks = (group?.blockIds ?? [blockId]).flatMap((id) => findBlock(canvas, id) ?? []).filter(isLive);
    const title = group?.name?.trim() || promptTitle(blocks[0]?.prompt);
    entries.set(nodeId, { nodeId, title, goTo: blocks.at(-1)?.id ?? blockId, where: found[0] });
  }
  return [...entries.values()];
}
