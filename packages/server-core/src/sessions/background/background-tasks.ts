import { readFile } from 'node:fs/promises';
import type { AgentEventOf } from '@velto/shared/agent/backend/types';
import type { SessionEvent, SuccessResult } from '@velto/shared/protocol/sessions';
import { say, tell, tellFailure } from '@velto/shared/i18n/say';
import { backgroundWorkLost, completeTask, endsWithAnswer } from '../records/message-records.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { killDescendantsRunning } from './kill-shell.ts';

const HOUR_MS = 3_600_000;
const MINUTE_MS = 60_000;
/** How long a task that has reported progress may stay silent before it counts as dead. */
export const SILENT_DEATH_MS = 15 * MINUTE_MS;

export const hasLiveBackgroundTasks = ({ background }: ManagedSession): boolean =>
  [...background.tasks.values()].some(({ status }) => status === 'running');

/**
 * A turn that was at work tells of its own end. One that gets a new agent first, for a new key, goes on as if nothing
 * had happened.
 */
function isUntold({ isProcessing, stopRequested, turn, messages }: ManagedSession): boolean {
  if (!isProcessing) return endsWithAnswer(messages);
  return !stopRequested && (!turn?.hasOutput || turn.ended);
}

/** Forgets what ended more than an hour ago. */
export function evictStaleBackgroundTasks({ background }: ManagedSession, now = Date.now()): string[] {
  const stale = (completedAt: number | undefined) => completedAt !== undefined && now - completedAt > HOUR_MS;
  const evicted: string[] = [];
  for (const [taskId, output] of background.outputs) {
    if (!stale(output.completedAt)) continue;
    background.outputs.delete(taskId);
    evicted.push(taskId);
  }
  for (const [taskId, task] of background.tasks) {
    if (task.status !== 'running' && stale(task.completedAt)) background.tasks.delete(taskId);
  }
  return evicted;
}

/** Work that outlives its tool call: sub-agents, workflows and shells. */
export class BackgroundTasks {
  readonly #engine: SessionRecords;
  /** Task id to session id, so that output can be fetched by the task alone. */
  readonly #outputIndex = new Map<string, string>();

  constructor(engine: SessionRecords) {
    this.#engine = engine;
  }

  started(session: ManagedSession, { taskId, toolUseId, intent }: AgentEventOf<'task_backgrounded'>): void {
    session.background.tasks.set(taskId, { taskId, toolUseId, intent, status: 'running', startTime: Date.now() });
  }

  progressed(session: ManagedSession, toolUseId: string, elapsedSeconds: number): void {
    for (const task of session.background.tasks.values()) {
      if (task.toolUseId === toolUseId) Object.assign(task, { elapsedSeconds, lastProgressAt: Date.now() });
    }
  }

  completed(session: ManagedSession, event: Omit<AgentEventOf<'task_completed'>, 'type'>): void {
    const { taskId, status, outputFile, summary } = event;
    session.background.shellCommands.delete(taskId);
    const completedAt = Date.now();
    const task = session.background.tasks.get(taskId);
    if (task) Object.assign(task, { status, completedAt });
    if (outputFile) {
      session.background.outputs.set(taskId, { outputFile, summary, status, completedAt });
      this.#outputIndex.set(taskId, session.id);
    }
    for (const evicted of evictStaleBackgroundTasks(session)) this.#outputIndex.delete(evicted);
    this.notifyDrainedIfIdle(session);
  }

  /** What still runs, as it was told when it began: a window that opens later could neither see nor stop it. */
  getLive({ id: sessionId, background, messages }: ManagedSession): SessionEvent[] {
    const tasks = [...background.tasks.values()].filter(({ status }) => status === 'running');
    const shells = messages.filter(({ shellId }) => shellId && background.shellCommands.has(shellId));
    return [
      ...tasks.map(({ taskId, toolUseId, intent }) => {
        return { type: 'task_backgrounded', sessionId, taskId, toolUseId, intent } as const;
      }),
      ...shells.map(({ shellId = '', toolUseId = '', toolIntent: intent }) => {
        return { type: 'shell_backgrounded', sessionId, shellId, toolUseId, intent } as const;
      }),
    ];
  }

  /** Gives up everything that still runs; answers the ids. Pushes nothing: windows act on the event of the caller. */
  markOrphaned(session: ManagedSession, cause: string): string[] {
    const running = [...session.background.tasks.values()].filter(({ status }) => status === 'running');
    for (const task of running) Object.assign(task, { status: 'orphaned', completedAt: Date.now() });
    if (running.length) sessionLogger().info('[bg-lifecycle]', cause, `orphaned ${running.length} task(s)`, session.id);
    return running.map(({ taskId }) => taskId);
  }

  /** Ends what the agent still has at work; given up alone, it would go on unseen. */
  stopAll(session: ManagedSession, cause: string): void {
    const taskIds = this.markOrphaned(session, cause);
    if (taskIds.length) session.agent?.stopSubagents?.();
    this.announceOrphaned(session, taskIds);
  }

  /** The process that ran it all is gone, and with it the last words of its tasks and shells. */
  processEnded(session: ManagedSession, cause: string): void {
    const { shellCommands } = session.background;
    const shellIds = [...shellCommands.keys()];
    shellCommands.clear();
    const lostIds = [...this.markOrphaned(session, cause), ...shellIds];
    if (lostIds.length && isUntold(session)) {
      const notice = backgroundWorkLost();
      session.messages.push(notice);
      const text = tell({ message: say('engine.notice.backgroundWorkLost') });
      this.#engine.events.emit(session, 'info', { ...text, timestamp: notice.timestamp });
    }
    this.announceOrphaned(session, lostIds);
  }

  announceOrphaned(session: ManagedSession, taskIds: string[]): void {
    if (!taskIds.length) return;
    for (const taskId of taskIds) {
      completeTask(session.messages, taskId, 'orphaned');
      this.#engine.events.emit(session, 'task_completed', { taskId, status: 'orphaned' });
    }
    this.#engine.history.persist(session);
    this.notifyDrainedIfIdle(session);
  }

  notifyDrainedIfIdle(session: ManagedSession): void {
    if (!hasLiveBackgroundTasks(session)) this.#engine.signals.raise('backgroundDrained', session.id);
  }

  /** A backend that died without a word leaves its tasks "running"; one that never reported progress proves nothing. */
  reconcileSilent(now = Date.now()): void {
    for (const session of this.#engine.sessions.values()) {
      if (session.isProcessing) continue;
      const silent = [...session.background.tasks.values()].filter(
        ({ status, lastProgressAt }) =>
          status === 'running' && lastProgressAt !== undefined && now - lastProgressAt > SILENT_DEATH_MS,
      );
      const minutes = Math.round(SILENT_DEATH_MS / MINUTE_MS);
      for (const task of silent) {
        Object.assign(task, { status: 'orphaned', completedAt: now });
        const { taskId, intent, lastProgressAt } = task;
        const details = { sessionId: session.id, taskId, intent, lastProgressAt };
        sessionLogger().warn(`[bg-watchdog] orphaned a background task silent for >${minutes}m`, details);
      }
      this.announceOrphaned(
        session,
        silent.map(({ taskId }) => taskId),
      );
    }
  }

  async killShell(sessionId: string, shellId: string): Promise<SuccessResult> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return { success: false, error: 'Session not found' };
    await this.#endShell(session, shellId).catch((error: unknown) =>
      sessionLogger().warn(`Failed to kill shell ${shellId}:`, error),
    );
    this.#engine.events.emit(session, 'shell_killed', { shellId });
    return { success: true };
  }

  async #endShell({ agent, background: { shellCommands } }: ManagedSession, shellId: string): Promise<void> {
    const command = shellCommands.get(shellId);
    shellCommands.delete(shellId);
    // An agent knows its shells by id. Their command lines quote the command anew, so that a search may miss it.
    if (agent?.stopTask) return agent.stopTask(shellId);
    if (command) return killDescendantsRunning(command);
    sessionLogger().warn(`No command stored for shell ${shellId}, cannot kill process`);
  }

  async stop(sessionId: string, taskId: string): Promise<SuccessResult> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return { success: false, error: 'Session not found' };
    if (!session.agent?.stopTask) {
      sessionLogger().warn(`Cannot stop task ${taskId}: the backend of session ${sessionId} has no per-task stop`);
      return { success: false, error: 'Backend does not support stopping tasks' };
    }
    try {
      await session.agent.stopTask(taskId);
      return { success: true };
    } catch (error) {
      sessionLogger().error(`Failed to stop task ${taskId}:`, error);
      return tellFailure(error);
    }
  }

  /** Hands a task's output out once; what cannot be read stays for another try. */
  async getOutput(taskId: string): Promise<string | null> {
    const sessionId = this.#outputIndex.get(taskId);
    if (sessionId === undefined) {
      sessionLogger().info(`No output found for task: ${taskId} (task may still be running)`);
      return null;
    }
    const outputs = this.#engine.sessions.get(sessionId)?.background.outputs;
    const output = outputs?.get(taskId);
    if (!outputs || !output) {
      this.#outputIndex.delete(taskId);
      return null;
    }
    try {
      const text = await readFile(output.outputFile, 'utf8');
      outputs.delete(taskId);
      this.#outputIndex.delete(taskId);
      return text;
    } catch (error) {
      sessionLogger().warn(`Failed to read output of task ${taskId}:`, error);
      return output.summary ?? null;
    }
  }
}
