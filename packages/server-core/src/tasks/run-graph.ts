import type { Edges } from '@velto/shared/tasks/graph';
import { interpolateRefs, type NodeOutput, type Values } from '@velto/shared/tasks/refs';
import { parseFanOutItems } from '@velto/shared/tasks/replies';
import type { ApprovalDecision } from '@velto/shared/tasks/run-log';
import { materializeDeps, nodeTitle, type TaskNode, type TaskSpec } from '@velto/shared/tasks/spec';
import { evaluateTrigger, type NodeRunState } from '@velto/shared/tasks/triggers';
import { evaluateWhen, parseWhen } from '@velto/shared/tasks/when';

export interface NodeRecord {
  state: NodeRunState;
  /** Starts since it was made or its loop last advanced. */
  attempt: number;
  /** Of the latest attempt; the only one whose end counts. */
  sessionId?: string;
  /** Of all attempts at the same work: a loop's next iteration has other work. */
  sessionIds?: string[];
  /** Of a replica; the same one may have another place after a repair. */
  item?: string;
  approvalRequested?: boolean;
  approval?: ApprovalDecision;
  iteration?: number;
  carry?: string;
  /** What its next attempt is told first. */
  lastFailure?: string;
  /** Of the prompt that its output answers, and of the one that it works on. */
  inputsHash?: string;
  pendingHash?: string;
  /** A verdict named it, so its output is no use even when nothing changed. */
  mustRerun?: boolean;
  /** The branch that a route chose. */
  route?: string;
  /** The node's replicas before a repair. */
  earlierChildren?: NodeRecord[];
}

/** One unit of work: a node of the task, or one replica of a node that fans out. */
export interface RuntimeNode extends NodeRecord {
  /** As in "review", or "review#0". */
  readonly rid: string;
  readonly spec: TaskNode;
  readonly replica?: { parent: RuntimeNode; index: number };
  children?: RuntimeNode[];
  isJoined?: boolean;
}

export type Readiness = 'run' | 'wait' | { skip: string };

export const awaitsApproval = ({ spec, approval }: RuntimeNode): boolean =>
  (spec.kind === 'approval' || spec.approval === true) && !approval;

/** The nodes of one run and what they produced. Touches no disk and no session. */
export class RunGraph {
  readonly spec: TaskSpec;
  readonly params: Values;
  readonly edges: Edges;
  readonly nodes: Map<string, RuntimeNode>;
  readonly nodeOutputs: Record<string, NodeOutput> = Object.create(null);
  /** What replicas had come to before a restart; their node takes it up when it fans out again. */
  readonly restored = new Map<string, NodeRecord>();

  constructor(spec: TaskSpec, params: Values) {
    this.spec = spec;
    this.params = params;
    this.edges = materializeDeps(spec);
    this.nodes = new Map(
      spec.nodes.map((node) => [node.id, { rid: node.id, spec: node, state: 'pending', attempt: 0 }]),
    );
  }

  interpolate = (text: string): string => interpolateRefs(text, this);

  inState(...states: NodeRunState[]): RuntimeNode[] {
    return [...this.nodes.values()].filter(({ state }) => states.includes(state));
  }

  /** A node that waits for its replicas holds no slot, or it would block them. */
  get inFlight(): number {
    return this.inState('running').filter(({ children, isJoined }) => !children || isJoined).length;
  }

  readiness({ rid, spec, state, replica }: RuntimeNode): Readiness {
    if (state !== 'pending') return 'wait';
    if (replica) {
      const running = replica.parent.children!.filter((sibling) => sibling.state === 'running');
      if (running.length >= (spec.max_parallel ?? Infinity)) return 'wait';
    } else {
      const states = [...this.edges.get(rid)!].map((id) => this.nodes.get(id)?.state);
      const outcome = evaluateTrigger(spec.kind === 'finally' ? 'all_done' : spec.trigger, states);
      if (outcome !== 'run') return outcome === 'wait' ? outcome : { skip: 'a dependency will not succeed' };
    }
    if (!spec.when) return 'run';
    const guard = parseWhen(spec.when);
    if ('error' in guard) return { skip: 'the when guard could not be read' };
    return evaluateWhen(guard, this.interpolate) ? 'run' : { skip: 'the when guard did not hold' };
  }

  dependentsOf(rid: string): RuntimeNode[] {
    return [...this.nodes.values()].filter((node) => this.edges.get(node.rid)?.has(rid));
  }

  /** What runs whatever happens is no branch. */
  branchesOf({ rid }: RuntimeNode): { id: string; title: string }[] {
    return this.dependentsOf(rid)
      .filter(({ spec }) => spec.kind !== 'finally' && spec.trigger !== 'all_done')
      .map(({ spec }) => ({ id: spec.id, title: nodeTitle(spec) }));
  }

  outputsOf(ids: Iterable<string>): string[] {
    return [...ids].map((id) => this.nodeOutputs[id]?.text ?? '');
  }

  fanOutItems({ spec: { for_each, replicas = 1 } }: RuntimeNode, limit: number): { items: string[]; total: number } {
    if (!for_each)
      return {
        items: Array.from({ length: Math.min(replicas, limit) }, (_, index) => `${index + 1}`),
        total: replicas,
      };
    const items = parseFanOutItems(this.interpolate(for_each));
    return { items: items.slice(0, limit), total: items.length };
  }

  addReplicas(parent: RuntimeNode, items: readonly string[]): void {
    parent.children = items.map((item, index) => {
      const rid = `${parent.rid}#${index}`;
      const record: NodeRecord = this.restored.get(rid) ?? { state: 'pending', attempt: 0 };
      // What was written to one holds for its item.
      const earlier = parent.earlierChildren?.filter((child) => child.item === item) ?? [];
      const sessionIds = [...earlier, record].flatMap((child) => child.sessionIds ?? []);
      const node = { ...record, sessionIds, rid, spec: parent.spec, item, replica: { parent, index } };
      this.restored.delete(rid);
      this.nodes.set(rid, node);
      return node;
    });
  }

  /** A node that fans out will do so afresh. */
  returnToPending(node: RuntimeNode): void {
    for (const { rid } of node.children ?? []) {
      this.nodes.delete(rid);
      delete this.nodeOutputs[rid];
    }
    const earlierChildren = node.children ?? node.earlierChildren;
    Object.assign(node, { state: 'pending', children: undefined, earlierChildren, isJoined: false });
  }

  /** The named nodes and all that depend on them; every node when none of the names is known. */
  computeFrontier(named: readonly string[]): RuntimeNode[] {
    const frontier = new Set(named.flatMap((id) => this.nodes.get(id) ?? []));
    if (frontier.size === 0) return [...this.nodes.values()].filter(({ replica }) => !replica);
    for (const { rid } of frontier) for (const dependent of this.dependentsOf(rid)) frontier.add(dependent);
    return [...frontier];
  }
}
