/*
 * Gives the snapshot of a run that is not held in memory, in the same shape as a live one. What
 * the files say goes through a cache, while questions to the session host are asked anew at each
 * read, since their answers can change without the log changing.
 */
import type { SessionHost } from '@velto/shared/protocol/sessions';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { hasEnded, loggedRunStatus, replayNodes } from '@velto/shared/tasks/run-log';
import { readRunSpecSnapshot, taskFolders } from '@velto/shared/tasks/storage';
import { FileCache } from '../runs/file-cache.ts';
import { knownSession } from '../runs/own-sessions.ts';
import { hasOpenPlan } from './plans.ts';

/**
 * The log is read once and serves the start entry, the status and the replayed nodes alike.
 */
function readFiles(root: string, slug: string, runId: string) {
  const folder = taskFolders.run(root, slug, runId);
  const log = folder.readLog();
  const started = log.find(({ kind }) => kind === 'run-started');
  return { started, logged: loggedRunStatus(log), spec: readRunSpecSnapshot(folder), ...replayNodes(log) };
}

/** Runs that nobody works on, as their files tell them. */
export class StoredRuns {
  readonly #host: SessionHost;
  readonly #root: string;
  readonly #files = new FileCache<ReturnType<typeof readFiles>>();

  constructor(host: SessionHost, root: string) {
    this.#host = host;
    this.#root = root;
  }

  read(slug: string, runId: string): TaskRunSnapshotDto {
    const { logPath } = taskFolders.run(this.#root, slug, runId);
    const { started, logged, spec, nodes, gates } = this.#files.get(slug, [logPath], () =>
      readFiles(this.#root, slug, runId),
    );
    // A log that does not finish with an end, say one that stops at "running", belongs to a run
    // that was cut off.
    const status = logged && hasEnded(logged) ? logged : 'interrupted';
    // Only an interrupted run can still be answered, either at a gate or on a plan.
    const isOpen = (id: string, sessionId: string | undefined) =>
      status === 'interrupted' && (gates.has(id) || (spec && hasOpenPlan(this.#host, spec, id, sessionId)));
    const describe = (id: string) => {
      // A node the log never mentions is pending with 0 attempts.
      const { state = 'pending', attempt = 0, sessionId: stored } = nodes.get(id) ?? {};
      const sessionId = knownSession(this.#host, stored);
      return { id, state, sessionId, attempt, awaitingApproval: isOpen(id, sessionId) || undefined };
    };
    const isReplica = (id: string) => id.includes('#');
    // The spec gives the declared nodes, including those not reached. Without it the logged ids
    // must do, minus replicas such as "review#0", which are listed separately below.
    const ids = spec?.nodes.map(({ id }) => id) ?? [...nodes.keys()].filter((id) => !isReplica(id));
    return {
      slug,
      runId,
      taskId: spec?.id ?? slug,
      status,
      orchestratorSessionId: started?.kind === 'run-started' ? started.orchestratorSessionId : undefined,
      tokensUsed: 0,
      tokenBudget: spec?.token_budget,
      nodes: ids.map(describe),
      replicas: [...nodes.keys()].filter(isReplica).map(describe),
    };
  }
}
