/*
 * Keeps an in-memory list of the nodes that are running and hands the full list to a callback when
 * its content changes. Entries are stored by `runKey`, and the methods that alter them go through
 * `#change`, which decides whether to broadcast. A node comes in with `add`, changes in place
 * through `setStatus` and `refreshIdentity`, and leaves through `end` or `remove`.
 */
import { activeNodeTitle, chatNodeOf, findBlock } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import type { ActiveAirNode, AirBlock, AirCanvas } from '@velto/shared/air/spec';
import { canvasKey, runKey, type Place } from './host.ts';

function identityOf(canvas: AirCanvas, blockId: string) {
  const group = chatNodeOf(canvas, blockId);
  const title = activeNodeTitle(group, findBlock(canvas, blockId));
  return { canvasName: canvas.name, groupId: group?.id, title, icon: group?.icon, color: group?.color };
}

/** What is busy now, in every workspace. Each real change is told with the whole list. */
export class ActiveNodes {
  readonly #nodes = new Map<string, ActiveAirNode>();
  readonly #broadcast: (nodes: ActiveAirNode[]) => void;

  constructor(broadcast: (nodes: ActiveAirNode[]) => void) {
    this.#broadcast = broadcast;
  }

  list = (): ActiveAirNode[] => [...this.#nodes.values()].map(compact);

  /**
   * Nodes are mutated in place, so the earlier state is kept as text; a kept reference would
   * change along and always look equal.
   */
  #change(change: () => void): void {
    const before = JSON.stringify(this.list());
    change();
    if (JSON.stringify(this.list()) !== before) this.#broadcast(this.list());
  }

  add(place: Place, canvas: AirCanvas, blockId: string): void {
    const { workspace, canvasId } = place;
    const node: ActiveAirNode = {
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      canvasId,
      blockId,
      ...identityOf(canvas, blockId),
      status: 'running',
      needsAction: false,
      startedAt: Date.now(),
    };
    this.#change(() => this.#nodes.set(runKey(place, blockId), node));
  }

  /**
   * A key that is no longer listed is ignored. Any status but 'running' marks the node as needing
   * action.
   */
  setStatus(key: string, status: ActiveAirNode['status']): void {
    const node = this.#nodes.get(key);
    if (node) this.#change(() => Object.assign(node, { status, needsAction: status !== 'running' }));
  }

  refreshIdentity(place: Place, canvas: AirCanvas): void {
    this.#change(() => {
      for (const [key, node] of this.#nodes) {
        if (key.startsWith(canvasKey(place))) Object.assign(node, identityOf(canvas, node.blockId));
      }
    });
  }

  /**
   * Broadcasts twice for a listed node: first with its outcome, then without the node, so
   * listeners learn how it ended before it vanishes. A block left 'idle', for example, is reported
   * as 'cancelled'.
   */
  end(key: string, { status }: AirBlock): void {
    const node = this.#nodes.get(key);
    const outcome = status === 'done' || status === 'error' ? status : 'cancelled';
    if (node) this.#change(() => Object.assign(node, { outcome, needsAction: false }));
    this.remove((other) => other === key);
  }

  remove(isGone: (key: string) => boolean): void {
    this.#change(() => {
      for (const key of this.#nodes.keys()) if (isGone(key)) this.#nodes.delete(key);
    });
  }
}
