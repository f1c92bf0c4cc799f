import type { KanbanColumn } from '@velto/shared/protocol/sessions';
import { loadStatusConfig } from '@velto/shared/statuses/store';
import { inBackground, type RunDeps } from '../runs/run-deps.ts';

export const RUNNING_STATUS = 'in-progress';
export const DONE_STATUS = 'done';
export const REVIEW_STATUS = 'needs-review';

/** Shows on the tiles of the board what became of their sessions. */
export class Board {
  readonly #deps: RunDeps;

  constructor(deps: RunDeps) {
    this.#deps = deps;
  }

  /** With a status that its workspace lacks, a session would drop out of every group of the list. */
  known(status: string): string | undefined {
    return loadStatusConfig(this.#deps.workspaceRoot).statuses.some(({ id }) => id === status) ? status : undefined;
  }

  move(sessionId: string | undefined, column: KanbanColumn): void {
    if (sessionId) inBackground(this.#deps.host.setKanbanColumn(sessionId, column));
  }

  setStatus(sessionId: string | undefined, status: string): void {
    if (sessionId && this.known(status)) inBackground(this.#deps.host.setSessionStatus(sessionId, status));
  }

  /** Also takes back an earlier "needs-review" or "done". */
  showRunning(sessionId: string | undefined): void {
    this.move(sessionId, 'in-progress');
    this.setStatus(sessionId, this.known(RUNNING_STATUS) ?? 'todo');
  }

  /** Of an attempt that came to nothing, or of a whole run that was stopped. */
  showStopped(sessionId: string | undefined): void {
    this.move(sessionId, 'todo');
    this.setStatus(sessionId, 'todo');
  }

  showDone(sessionId: string | undefined): void {
    this.move(sessionId, 'done');
    this.setStatus(sessionId, DONE_STATUS);
  }
}
