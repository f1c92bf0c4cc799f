/*
 * Deletes hidden canvas sessions that no canvas record names any more. A call with a workspace
 * starts at most one sweep per interval, which runs in the background. The sweep first picks
 * resting candidates from the host, then reads the workspace's canvases for the session ids still
 * in use, and deletes the candidates missing there. A failure is only logged, so the caller never
 * notices it.
 */
import * as storage from '@velto/shared/air/storage/index';
import type { Workspace } from '@velto/shared/config/types';
import type { Session } from '@velto/shared/protocol/sessions';
import { ASSISTANT_SESSION_NAME } from './assistant.ts';
import { createPauses } from '@velto/shared/utils/pauses';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { AirHost } from './host.ts';
import { BLOCK_SESSION_PREFIX } from './block-session.ts';

/** Also how long a session must have rested: a new one is named by nothing yet. */
const SWEEP_INTERVAL_MS = 10 * 60_000;

/**
 * Collects ids from the canvas, its assistant (current and past) and each answered block (output
 * and history). The set may hold undefined, for instance where an output has no session; that
 * matches no real session id.
 */
async function findNamedSessions(root: string): Promise<Set<string | undefined>> {
  const named = new Set<string | undefined>();
  const pause = createPauses();
  for (const canvasId of storage.listCanvasIds(root)) {
    const assistant = storage.readAssistantRecord(root, canvasId);
    for (const sessionId of [...storage.readSessionIds(root, canvasId), assistant.sessionId, ...assistant.past]) {
      named.add(sessionId);
    }
    for (const id of storage.listAnsweredBlockIds(root, canvasId)) {
      named.add(storage.readBlockOutput(root, canvasId, id)?.sessionId);
      for (const { sessionId } of storage.readBlockHistory(root, canvasId, id)) named.add(sessionId);
      await pause();
    }
  }
  return named;
}

const isOfCanvas = ({ hidden, name = '' }: Session) =>
  hidden && (name.startsWith(BLOCK_SESSION_PREFIX) || name === ASSISTANT_SESSION_NAME);

/** Every run leaves a hidden session, and each makes the start slower. Those that nothing names any more are deleted. */
export class SessionSweep {
  readonly #host: AirHost;
  readonly #sweptAt = new Map<string, number>();

  constructor(host: AirHost) {
    this.#host = host;
  }

  nowAndThen(workspace: Workspace): void {
    // A workspace not seen yet counts as swept at time 0, so its first call goes through.
    if (Date.now() - (this.#sweptAt.get(workspace.id) ?? 0) < SWEEP_INTERVAL_MS) return;
    // Noted before the work starts, so calls in the next ten minutes start no second sweep, even
    // after a failure.
    this.#sweptAt.set(workspace.id, Date.now());
    sweepSessions(this.#host, workspace).catch((error: unknown) =>
      sessionLogger().warn('[Air] Old sessions were not deleted:', error),
    );
  }
}

export async function sweepSessions(host: AirHost, { id, rootPath }: Workspace, now = Date.now()): Promise<void> {
  const isResting = (session: Session) =>
    !session.isProcessing &&
    now - session.lastMessageAt > SWEEP_INTERVAL_MS &&
    !host.sessionHasLiveBackgroundTasks(session.id);
  const candidates = host.getSessions(id).filter((session) => isOfCanvas(session) && isResting(session));
  // Without candidates, the reading of every canvas is spared.
  if (candidates.length === 0) return;
  const named = await findNamedSessions(rootPath);
  for (const session of candidates) {
    // Deleting would also end the link that was shared.
    if (!named.has(session.id) && !session.sharedUrl) await host.deleteSession(session.id);
  }
}
