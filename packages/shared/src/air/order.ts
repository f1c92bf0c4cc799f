import { isLive } from './canvas.ts';
import { settingsOf } from './settings.ts';
import type { AirBlock, AirCanvas, AirEdge, AirFrame } from './types.ts';

type Graph = Pick<AirCanvas, 'blocks' | 'edges'>;
type Inputs = Map<string, Set<string>>;

const takesPart = (block: AirBlock) => block.enabled && isLive(block);

/** For every block, binned and muted ones too, the blocks that feed it. */
export function inputEdgeMap({ blocks, edges }: Graph): Inputs {
  const inputs: Inputs = new Map(blocks.map(({ id }) => [id, new Set()]));
  for (const { from, to } of edges) if (from !== to && inputs.has(from)) inputs.get(to)?.add(from);
  return inputs;
}

function withFeeders(blockIds: Iterable<string> | undefined, inputs: Inputs): Set<string> {
  const found = new Set(blockIds);
  for (const id of found) for (const feeder of inputs.get(id) ?? []) found.add(feeder);
  return found;
}

const ancestryOf = (blockId: string, inputs: Inputs) => withFeeders(inputs.get(blockId), inputs);

/** Each after those among them that feed it; otherwise as on the canvas. */
function inDependencyOrder(ids: ReadonlySet<string>, canvas: Graph, inputs: Inputs): AirBlock[] {
  const members = canvas.blocks.filter(({ id }) => ids.has(id));
  const visited = new Set<AirBlock>();
  const ordered: AirBlock[] = [];
  const visit = (block: AirBlock) => {
    if (visited.has(block)) return;
    visited.add(block);
    const feeders = inputs.get(block.id);
    for (const member of members) if (feeders?.has(member.id)) visit(member);
    ordered.push(block);
  };
  for (const member of members) visit(member);
  return ordered;
}

/** The blocks whose answers a block is given. */
export function contextFor(blockId: string, canvas: Graph): AirBlock[] {
  const inputs = inputEdgeMap(canvas);
  const ancestry = ancestryOf(blockId, inputs);
  ancestry.delete(blockId);
  return inDependencyOrder(ancestry, canvas, inputs).filter(takesPart);
}

export function orderForThread(blockIds: readonly string[], canvas: Graph): AirBlock[] {
  const inputs = inputEdgeMap(canvas);
  // Two of them may be joined only by way of a block that is not among them.
  const related = withFeeders(blockIds, inputs);
  return inDependencyOrder(related, canvas, inputs).filter(({ id }) => blockIds.includes(id));
}

/** Whether what the one frame runs changes what the other one works on. */
export function feedsFrame(canvas: AirCanvas, fromId: string, toId: string): boolean {
  const membersOf = (frameId: string) => canvas.frames?.find(({ id }) => id === frameId)?.blockIds ?? [];
  const related = withFeeders(membersOf(toId), inputEdgeMap(canvas));
  return membersOf(fromId).some((id) => related.has(id));
}

/** In one pass over the connections: asking for each block what leads to it takes seconds on a large canvas. */
export function hasCycle(canvas: Graph): boolean {
  const inputs = inputEdgeMap(canvas);
  const fed = new Map<string, string[]>(canvas.blocks.map(({ id }) => [id, []]));
  for (const [id, feeders] of inputs) for (const feeder of feeders) fed.get(feeder)!.push(id);
  const missing = new Map([...inputs].map(([id, feeders]) => [id, feeders.size]));
  const free = [...inputs.keys()].filter((id) => missing.get(id) === 0);
  for (const id of free) {
    for (const next of fed.get(id)!) {
      const left = missing.get(next)! - 1;
      missing.set(next, left);
      if (left === 0) free.push(next);
    }
  }
  return free.length < inputs.size;
}

export function wouldCycle(canvas: Graph, from: string, to: string): boolean {
  return from === to || ancestryOf(from, inputEdgeMap(canvas)).has(to);
}

export function pruneEdges({ blocks, edges }: Graph): AirEdge[] {
  const ids = new Set(blocks.map(({ id }) => id));
  return edges.filter(({ from, to }) => ids.has(from) && ids.has(to));
}

/** The blocks of a layer can run together. Those caught in a loop make the last one. */
export function groupRunLayers(canvas: Graph, blockIds: readonly string[], { skipDone = false } = {}): string[][] {
  const inputs = inputEdgeMap(canvas);
  const toRun = canvas.blocks.filter(
    (block) => blockIds.includes(block.id) && takesPart(block) && !(skipDone && block.status === 'done'),
  );
  const waiting = new Set(toRun.map(({ id }) => id));
  const isFree = (id: string) => ![...(inputs.get(id) ?? [])].some((feeder) => waiting.has(feeder));
  const layers: string[][] = [];
  while (waiting.size > 0) {
    const free = [...waiting].filter(isFree);
    const layer = free.length > 0 ? free : [...waiting];
    for (const id of layer) waiting.delete(id);
    layers.push(layer);
  }
  return layers;
}

/** The blocks of a cohort begin their prompts alike, so its first one fills the model's cache for the others. */
export function cacheCohorts(blocks: readonly AirBlock[], layer: readonly string[]): string[][] {
  const cohorts = new Map<string, string[]>();
  for (const block of blocks) {
    const { id, permissionMode = 'safe', sources = [] } = block;
    if (!layer.includes(id)) continue;
    const key = JSON.stringify({ ...settingsOf(block), permissionMode, sources: sources.toSorted() });
    cohorts.set(key, [...(cohorts.get(key) ?? []), id]);
  }
  return [...cohorts.values()];
}

/** For each step, the length of the longest chain that leads to it. */
export function rankSteps(steps: readonly { id: string; after?: string[] }[]): Map<string, number> {
  const byId = new Map(steps.map((step) => [step.id, step]));
  const ranks = new Map<string, number>();
  const begun = new Set<string>();
  const rankOf = (id: string): number => {
    const step = byId.get(id);
    if (!step || begun.has(id)) return ranks.get(id) ?? 0;
    begun.add(id);
    const rank = Math.max(-1, ...(step.after ?? []).map(rankOf)) + 1;
    ranks.set(id, rank);
    return rank;
  };
  for (const { id } of steps) rankOf(id);
  return ranks;
}

/** How many levels of frames lie inside this one. */
export function frameDepth(frame: AirFrame, canvas: AirCanvas): number {
  const live = new Set(canvas.blocks.filter(isLive).map(({ id }) => id));
  const membersOf = ({ blockIds }: AirFrame) => new Set(blockIds.filter((id) => live.has(id)));
  const outer = membersOf(frame);
  const inside = (canvas.frames ?? []).map(membersOf).filter((members) => liesInside(members, outer));
  // The smallest first, so that all that lies inside a frame is known before it.
  const depths = new Map<Set<string>, number>();
  for (const members of [...inside.toSorted((a, b) => a.size - b.size), outer]) {
    const below = [...depths].filter(([other]) => liesInside(other, members)).map(([, depth]) => depth);
    depths.set(members, Math.max(-1, ...below) + 1);
  }
  return depths.get(outer) ?? 0;
}

const liesInside = (inner: Set<string>, outer: Set<string>) =>
  inner.size > 0 && inner.size < outer.size && [...inner].every((id) => outer.has(id));
