import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { hasEnded } from '@velto/shared/tasks/run-log';
import { isSameNews, newsOfTaskRun, type TaskRunNews } from '@velto/shared/tasks/run-news';

/** Not told where the run was stopped from. */
export const STOPPED_RUN = '⏹ The task was stopped.';
const NEWS: Record<TaskRunNews, string> = {
  completed: '✅ The task is done.',
  failed: '❌ The task has failed. Velto shows at which step, and why.',
  stopped: STOPPED_RUN,
  waiting: '⏸ The task waits for your approval. Open Velto to read what it is for.',
  limit: '⏸ The task has used up its token budget, and is paused.',
};
const STEP_ASKS = '⏸ A step waits for your answer. Open Velto to give it.';

/** The chats of one session. */
interface Chats {
  tell(sessionId: string, notice: string): void;
  /** Whoever waits for the run's end hears also of a quit or a crash. */
  setWaiting(sessionId: string, isWaiting: boolean): void;
}

interface Step {
  sessionId?: string;
  state: string;
}

/** What the request of a step is known by, unless nothing waits for the answer. */
function requestOf(event: SessionEvent): string | undefined {
  if (event.type === 'permission_request')
    return event.request.type === 'settings_change' ? undefined : event.request.requestId;
  return event.type === 'question_request' || event.type === 'auth_request' ? event.message.id : undefined;
}

/** Tells whoever has a task or the caller of a flow in a chat how its run stands, as windows are told. */
export class RunNotices {
  readonly #chats: Chats;
  readonly #tasks = new Map<string, TaskRunSnapshotDto>();
  readonly #pausedFlows = new Set<string>();
  /** By the session of each step at work, the one whose chats hear when it asks, and what it has asked. */
  readonly #steps = new Map<string, { caller: string; asked?: string }>();

  constructor(chats: Chats) {
    this.#chats = chats;
  }

  onTaskRun(run: TaskRunSnapshotDto): void {
    const { slug, status, orchestratorSessionId: caller, nodes, replicas = [] } = run;
    if (!caller) return;
    const earlier = this.#tasks.get(slug);
    this.#tasks.set(slug, run);
    this.#follow([...nodes, ...replicas], caller);
    const news = newsOfTaskRun(run);
    if (news && !(earlier && isSameNews(earlier, run))) this.#chats.tell(caller, NEWS[news]);
    this.#chats.setWaiting(caller, !hasEnded(status));
  }

  onFlowRun({ runId, slug, title = slug, status, failure, steps, invokedBy }: FlowRunSnapshotDto): void {
    const caller = invokedBy?.kind === 'session' ? invokedBy.id : undefined;
    if (!caller) return;
    this.#follow(steps, caller);
    // Of its end, the caller's agent is told. A budget that is used up ends nothing.
    const isStuck = status === 'paused' && failure !== undefined;
    if (isStuck && !this.#pausedFlows.has(runId))
      this.#chats.tell(caller, `⏸ The flow "${title}" is paused: ${failure}`);
    if (isStuck) this.#pausedFlows.add(runId);
    else this.#pausedFlows.delete(runId);
  }

  onSessionEvent(event: SessionEvent): void {
    const step = this.#steps.get(event.sessionId);
    const request = step && requestOf(event);
    if (!request || step.asked === request) return;
    step.asked = request;
    this.#chats.tell(step.caller, STEP_ASKS);
  }

  #follow(steps: readonly Step[], caller: string): void {
    for (const { sessionId, state } of steps) {
      if (!sessionId) continue;
      if (state !== 'running') this.#steps.delete(sessionId);
      else if (!this.#steps.has(sessionId)) this.#steps.set(sessionId, { caller });
    }
  }
}
