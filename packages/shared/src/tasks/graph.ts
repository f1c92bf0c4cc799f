import type { Ref } from './refs.ts';

/** From each node to those that it depends on. */
export type Edges = Map<string, Set<string>>;

type Nodes = readonly { id: string }[];

/** A reference is a dependency too. Edges to the node itself or to no node are left out. */
export function buildEdges<Node extends { id: string; depends_on?: string[] }>(
  nodes: readonly Node[],
  refsOf: (node: Node) => Ref[],
): Edges {
  const ids = new Set(nodes.map(({ id }) => id));
  return new Map(
    nodes.map((node) => {
      const referenced = refsOf(node).flatMap((ref) => (ref.kind === 'node' ? [ref.nodeId] : []));
      const named = [...(node.depends_on ?? []), ...referenced];
      return [node.id, new Set(named.filter((id) => id !== node.id && ids.has(id)))];
    }),
  );
}

/** Depth first, with a stack of its own: a file may hold a chain far longer than the call stack. */
function walk(nodes: Nodes, edges: Edges): { levels: Map<string, number>; cycle?: string[] } {
  const levels = new Map<string, number>();
  const path: { id: string; rest: Iterator<string> }[] = [];
  const entered = new Set<string>();
  const enter = (id: string) => {
    entered.add(id);
    path.push({ id, rest: (edges.get(id) ?? []).values() });
  };
  for (const { id } of nodes) {
    if (!entered.has(id)) enter(id);
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const next = top.rest.next();
      if (next.done) {
        const below = [...(edges.get(top.id) ?? [])].map((dependency) => levels.get(dependency)! + 1);
        levels.set(
          top.id,
          below.reduce((one, other) => Math.max(one, other), 0),
        );
        path.pop();
      } else if (!entered.has(next.value)) {
        enter(next.value);
      } else if (!levels.has(next.value)) {
        const ids = path.map((step) => step.id);
        return { levels, cycle: [...ids.slice(ids.indexOf(next.value)), next.value] };
      }
    }
  }
  return { levels };
}

/** A closed path, as in a, b, a. */
export const findCycle = (nodes: Nodes, edges: Edges): string[] | undefined => walk(nodes, edges).cycle;

/** Of a graph without cycles. */
export function graphMetrics(nodes: Nodes, edges: Edges): { depth: number; width: number } {
  const counts: number[] = [];
  for (const level of walk(nodes, edges).levels.values()) counts[level] = (counts[level] ?? 0) + 1;
  return { depth: counts.length, width: counts.reduce((one, other) => Math.max(one, other), 0) };
}

/** Everything that a node depends on, directly or through others. */
export function upstreamOf(id: string, edges: Edges): Set<string> {
  const found = new Set(edges.get(id));
  for (const known of found) for (const dependency of edges.get(known) ?? []) found.add(dependency);
  return found;
}
