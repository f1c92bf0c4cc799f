import type { ActiveAirNode, AirWaitStatus } from '@velto/shared/air/types';

export const LINGER_MS = 6000;
const MAX_NOTIFICATIONS = 50;

/** A node that has left the engine's list stays for a moment, or a short run would never be seen. */
export interface SeenAirNode extends ActiveAirNode {
  expiresAt?: number;
}

export interface AirNotification extends Omit<ActiveAirNode, 'status' | 'needsAction' | 'startedAt'> {
  id: string;
  kind: AirWaitStatus;
  raisedAt: number;
  resolvedAt?: number;
  readAt?: number;
}

type NodePlace = Pick<ActiveAirNode, 'workspaceId' | 'canvasId' | 'blockId' | 'groupId'>;

export const keyOf = ({ workspaceId, canvasId, blockId }: NodePlace): string => `${workspaceId}:${canvasId}:${blockId}`;
export const convKeyOf = (node: NodePlace): string => keyOf({ ...node, blockId: node.groupId ?? node.blockId });
export const isLiveNode = ({ expiresAt }: SeenAirNode): boolean => expiresAt === undefined;

export const withoutExpired = (seen: readonly SeenAirNode[], now: number): SeenAirNode[] =>
  seen.filter(({ expiresAt = Infinity }) => expiresAt > now);

/** What is known after the engine's newest list; nodes keep the order in which they were first met. */
export function withLiveNodes(
  seen: readonly SeenAirNode[],
  live: readonly ActiveAirNode[],
  now: number,
): SeenAirNode[] {
  const nodes = new Map<string, SeenAirNode>();
  for (const node of seen) {
    nodes.set(keyOf(node), { ...node, needsAction: false, expiresAt: node.expiresAt ?? now + LINGER_MS });
  }
  for (const node of live) nodes.set(keyOf(node), node);
  return withoutExpired([...nodes.values()], now);
}

const scoreOf = (node: SeenAirNode) =>
  Number(node.needsAction) * 4 + Number(isLiveNode(node)) * 2 + Number(node.status === 'running');

/** For each conversation the block that matters most. */
export function onePerConversation(seen: readonly SeenAirNode[]): SeenAirNode[] {
  const conversations = [...Map.groupBy(seen, convKeyOf).values()];
  return conversations.map((nodes) => nodes.reduce((best, node) => (scoreOf(node) > scoreOf(best) ? node : best)));
}

function raise(
  { status, needsAction: _asks, startedAt: _since, ...node }: ActiveAirNode,
  now: number,
): AirNotification {
  return { ...node, id: keyOf(node), kind: status === 'awaiting-answer' ? status : 'awaiting-auth', raisedAt: now };
}

/** A node that begins to wait raises its entry, and one that stops resolves it. Answers `known` if nothing changed. */
export function withRequests(
  known: AirNotification[],
  nodes: readonly ActiveAirNode[],
  now: number,
): AirNotification[] {
  const asking = new Map(nodes.filter(({ needsAction }) => needsAction).map((node) => [keyOf(node), node]));
  const entries = new Map(known.map((entry) => [entry.id, entry]));
  const outcomes = new Map(nodes.map((node) => [keyOf(node), node.outcome]));
  const isOpen = (id: string) => entries.has(id) && entries.get(id)?.resolvedAt === undefined;
  const changed = [
    ...known.flatMap((entry) => {
      const { id, resolvedAt = now } = entry;
      // Its run goes on once the request is answered, and may fail then.
      const outcome = outcomes.get(id) ?? entry.outcome;
      const isSame = !isOpen(id) && outcome === entry.outcome;
      return asking.has(id) || isSame ? [] : { ...entry, resolvedAt, outcome };
    }),
    ...[...asking].filter(([id]) => !isOpen(id)).map(([, node]) => raise(node, now)),
  ];
  if (changed.length === 0) return known;
  for (const entry of changed) entries.set(entry.id, entry);
  return [...entries.values()].toSorted((a, b) => b.raisedAt - a.raisedAt).slice(0, MAX_NOTIFICATIONS);
}
