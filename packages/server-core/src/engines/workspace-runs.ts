import type { Workspace } from '@velto/shared/config/types';
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import type { SessionHost } from '@velto/shared/protocol/sessions';
import { getWorkspaceOrThrow } from '../domain/workspaces.ts';
import type { FlowRunner } from '../flows/flow-runner.ts';
import type { FlowCallRequest, FlowCallResult } from '../flows/invoke-flow.ts';
import { hostWithin } from '../runs/own-sessions.ts';
import type { RunDeps } from '../runs/run-deps.ts';
import { summarizeInput } from '../runs/summarize-input.ts';
import type { WorkspaceWatch } from '../sessions/lifecycle/workspace-watch.ts';
import type { SessionTurns } from '../sessions/turns/session-turns.ts';
import type { ManagedSession } from '../sessions/types.ts';
import type { TaskRunner } from '../tasks/task-runner.ts';

type Engine = SessionTurns & { watch: WorkspaceWatch };

/** The one runner of flows and the one of tasks that each workspace has. Their code is loaded at the first use. */
export class WorkspaceRuns {
  readonly #engine: Engine;
  readonly #host: SessionHost;
  readonly #flows = new Map<string, FlowRunner>();
  readonly #tasks = new Map<string, TaskRunner>();
  #isClosed = false;

  constructor(engine: Engine, host: SessionHost) {
    this.#engine = engine;
    this.#host = host;
  }

  async flowRunner(idOrName: string): Promise<FlowRunner> {
    const { FlowRunner } = await import('../flows/flow-runner.ts');
    const { events, watch } = this.#engine;
    return this.#runner(
      this.#flows,
      idOrName,
      (workspace) =>
        new FlowRunner({
          ...this.#depsOf(workspace),
          onRunUpdate: (snapshot) => events.push('flows:runUpdated', workspace.id, workspace.id, { snapshot }),
          onStatusChange: (slug) => watch.notifyFileChange(workspace.rootPath, `flows/${slug}`),
        }),
    );
  }

  /** Every window asks for them as it opens, so this loads nothing. */
  getActiveFlowRuns(workspaceId: string): FlowRunSnapshotDto[] {
    return this.#flows.get(workspaceId)?.activeSnapshots() ?? [];
  }

  async taskRunner(idOrName: string): Promise<TaskRunner> {
    const { TaskRunner } = await import('../tasks/task-runner.ts');
    const { events } = this.#engine;
    return this.#runner(
      this.#tasks,
      idOrName,
      (workspace) =>
        new TaskRunner({
          ...this.#depsOf(workspace),
          onTaskRunUpdate: (run) => events.push('tasks:runUpdated', workspace.id, workspace.id, run),
        }),
    );
  }

  /** How agents and automations start a flow. A refusal is an answer. */
  async invokeFlow(workspaceId: string, request: FlowCallRequest): Promise<FlowCallResult> {
    const { invokeFlow } = await import('../flows/invoke-flow.ts');
    const runner = await this.flowRunner(workspaceId);
    const { sessions, inbox } = this.#engine;
    const notify = async (sessionId: string, text: string) => {
      const session = sessions.get(sessionId);
      if (session) await inbox.report(session, { message: text, purpose: 'run' });
    };
    const triggeredBy = sessions.get(request.callerSessionId ?? '')?.triggeredBy;
    return invokeFlow({ runner, notify }, { ...request, triggeredBy });
  }

  /** With its chat a task loses its tile, and nobody could stop its run any more. Answers whether there was one. */
  stopTaskOf({ id, workspace }: ManagedSession): boolean {
    return this.#tasks.get(workspace.id)?.stopRunOf(id) ?? false;
  }

  /** Before their agents end, which runs would log as failures: they stay interrupted, and can be resumed. */
  detach(workspaceId: string): void {
    for (const runners of [this.#flows, this.#tasks]) {
      runners.get(workspaceId)?.detach();
      runners.delete(workspaceId);
    }
  }

  dispose(): void {
    this.#isClosed = true;
    for (const id of [...this.#flows.keys(), ...this.#tasks.keys()]) this.detach(id);
  }

  #depsOf(workspace: Workspace): RunDeps {
    return {
      host: hostWithin(this.#host, workspace.id),
      workspaceId: workspace.id,
      workspaceRoot: workspace.rootPath,
      summarize: (text, connection) => summarizeInput(this.#engine.agents, workspace, text, connection),
    };
  }

  #runner<Runner>(runners: Map<string, Runner>, idOrName: string, create: (workspace: Workspace) => Runner): Runner {
    if (this.#isClosed) throw new Error('The server is shutting down');
    const workspace = getWorkspaceOrThrow(idOrName);
    const runner = runners.get(workspace.id) ?? create(workspace);
    runners.set(workspace.id, runner);
    return runner;
  }
}
