import type { SessionHost } from '@velto/shared/protocol/sessions';
import { parseVerdict, type Verdict } from '@velto/shared/tasks/replies';
import type { TaskRunLogEntry } from '@velto/shared/tasks/run-log';
import { maxRepairsOf } from '@velto/shared/tasks/spec';
import { writeNodeOutput } from '@velto/shared/tasks/storage';
import { askSession } from '../runs/ask-session.ts';
import type { RunUsage } from '../runs/usage.ts';
import { REPAIR_PREFIX, repairChanges } from './hydrate.ts';
import type { NodeOwner } from './node-driver.ts';
import { VERDICT_REASK, verificationRequest } from './prompts.ts';

const MAX_UNPARSED_REASKS = 2;
const VERDICT_NODE = '__verdict__';

type Outcome = 'completed' | 'failed' | 'repair';

/** The orchestrator judges what the nodes made, and sends back what has to be done again. */
export class Verification {
  readonly #run: NodeOwner;
  readonly #host: SessionHost;
  readonly #usage: RunUsage;
  #repairsUsed = 0;
  #unparsedReAsks = 0;
  #asked = '';

  constructor(run: NodeOwner, host: SessionHost, usage: RunUsage) {
    this.#run = run;
    this.#host = host;
    this.#usage = usage;
  }

  hydrate(log: readonly TaskRunLogEntry[]): void {
    const results = log.flatMap((entry) => (entry.kind === 'verdict' ? [entry.result] : []));
    this.#repairsUsed = results.filter((result) => result === 'fail').length;
    this.#unparsedReAsks = results
      .slice(results.lastIndexOf('pass') + 1)
      .filter((result) => result === 'unparsed').length;
  }

  /** Undefined when the run ended meanwhile. Rejects when the orchestrator can't be asked. */
  async judge(orchestrator: string): Promise<Outcome | undefined> {
    const { graph, folder, signal } = this.#run;
    for (let message = verificationRequest(graph); ; message = VERDICT_REASK) {
      this.#asked = message;
      const text = await askSession(this.#host, orchestrator, message, { isAttended: true, signal });
      if (signal.aborted) return undefined;
      writeNodeOutput(folder, VERDICT_NODE, { text });
      const reason = text ? undefined : this.#host.getSessionLastError(orchestrator);
      const verdict: Verdict = { reason, ...parseVerdict(text) };
      this.#run.log({ kind: 'verdict', ...verdict });
      if (verdict.result === 'pass') return 'completed';
      if (verdict.result === 'fail') return this.#mayRepair() && this.#repair(verdict) ? 'repair' : 'failed';
      if (this.#unparsedReAsks++ >= MAX_UNPARSED_REASKS) return 'failed';
    }
  }

  /** What the orchestrator still does, or asks its user, for a run that is stopped. */
  async stop(orchestrator: string): Promise<void> {
    const { messages = [] } = (await this.#host.getSession(orchestrator)) ?? {};
    // The orchestrator's chat is the user's own, and may be at work for them while the request waits.
    if (messages.some(({ isQueued, content }) => isQueued && content === this.#asked)) return;
    await this.#host.cancelOpenRequests(orchestrator);
    await this.#host.cancelProcessing(orchestrator, true);
  }

  #mayRepair(): boolean {
    const { spec } = this.#run.graph;
    const limit = maxRepairsOf(spec);
    const breach =
      this.#repairsUsed >= limit
        ? ({ kind: 'budget-breach', metric: 'iterations', value: this.#repairsUsed, limit } as const)
        : this.#usage.breachOf(spec.token_budget);
    if (breach) this.#run.log(breach);
    return !breach;
  }

  /** False when there is nothing to do again. */
  #repair({ reason = 'the result did not meet the acceptance criteria', nodes: named = [] }: Verdict): boolean {
    const { graph } = this.#run;
    const frontier = graph.computeFrontier(named);
    if (!frontier.some(({ state }) => state === 'done')) return false;
    this.#repairsUsed++;
    // Skipped nodes too: a route may now choose them.
    for (const node of frontier) {
      graph.returnToPending(node);
      Object.assign(node, repairChanges(reason), { mustRerun: named.includes(node.rid) });
      this.#run.log({ kind: 'node-retry', nodeId: node.rid, attempt: node.attempt, reason: REPAIR_PREFIX + reason });
    }
    return true;
  }
}
