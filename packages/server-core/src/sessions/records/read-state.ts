/*
 * Decides whether an answer counts as seen, from what each client shows when a turn ends, and lets
 * the user change that afterwards. The views and the user's own unread marks live only in memory,
 * while `hasUnread` and `lastReadMessageId` sit on the session and are saved through the history.
 * The mark methods change the session first, then announce a new summary and save last, so windows
 * and badge don't wait for the disk. The summary is counted anew from the sessions each time, so
 * there is no counter to keep in step.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { UnreadSession, UnreadSummary } from '@velto/shared/protocol/sessions';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import type { Ground } from '../ground.ts';
import { sessionLogger, sessionRuntimeHooks } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import type { SessionHistory } from './history.ts';
import { lastFinalReply } from './message-records.ts';

type Engine = Ground & { history: SessionHistory };

/**
 * A hidden or archived session keeps its flag and is only left out of the count, so one that
 * leaves the archive still unread counts again.
 */
const countsAsUnread = ({ hasUnread, hidden, isArchived }: ManagedSession) => hasUnread && !hidden && !isArchived;

/**
 * For viewing, which doesn't wait for the save: a failure is logged, and the session stays read in
 * memory.
 */
const logFailure = (error: unknown) => sessionLogger().warn('Failed to mark a session as read:', error);

/** Which answers the user has seen. */
export class ReadState {
  readonly #engine: Engine;
  /** What each client looks at, by its id. */
  readonly #viewed = new Map<string, { sessionId: string; workspaceId: string }>();

  /** The user wants to come back to them, though a window may still show them. */
  readonly #markedUnread = new WeakSet<ManagedSession>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /**
   * A client has one entry, so showing another session replaces the former. Showing none removes
   * it.
   */
  setActiveViewing(sessionId: string | undefined, workspaceId: string, clientId: string): void {
    if (!sessionId) return this.forgetClient(clientId);
    this.#viewed.set(clientId, { sessionId, workspaceId });
    const session = this.#engine.sessions.get(sessionId);
    // Looking at a session clears the flag, except where the user set it on purpose.
    if (session?.hasUnread && !this.#markedUnread.has(session)) this.markRead(session).catch(logFailure);
  }

  /**
   * An entry left behind by a closed window would make later answers count as seen.
   */
  forgetClient(clientId: string): void {
    this.#viewed.delete(clientId);
  }

  /**
   * Deleting from a Map while looping over it is allowed in JavaScript; the remaining entries are
   * still visited.
   */
  forgetWorkspace(workspaceId: string): void {
    for (const [clientId, viewed] of this.#viewed) if (viewed.workspaceId === workspaceId) this.forgetClient(clientId);
  }

  /**
   * With `exceptClientId` it tells whether some other client shows the session.
   */
  isViewed({ id, workspace }: ManagedSession, exceptClientId?: string): boolean {
    return this.#viewed
      .entries()
      .some(
        ([clientId, viewed]) =>
          clientId !== exceptClientId && viewed.sessionId === id && viewed.workspaceId === workspace.id,
      );
  }

  /** A turn ended with a new answer, or failed. */
  ended(session: ManagedSession): void {
    const isViewed = this.isViewed(session);
    // The user's mark was for the earlier answers; after a new turn, viewing clears the flag
    // again.
    this.#markedUnread.delete(session);
    if (isViewed) session.lastReadMessageId = lastFinalReply(session.messages)?.id;
    // Nothing to announce if the flag already fits: a viewed session that was read gives false ===
    // false, an unviewed one that was unread true === true.
    if (Boolean(session.hasUnread) === !isViewed) return;
    session.hasUnread = !isViewed;
    this.announce();
  }

  /** Every window's list shows it, and the answer may have come just before the one that looks at it said so. */
  #mark(session: ManagedSession, hasUnread: boolean): void {
    // A flag that was never set counts as false, so it causes no event.
    if (Boolean(session.hasUnread) === hasUnread) return;
    session.hasUnread = hasUnread;
    this.#engine.events.emit(session, 'session_metadata_changed', { changes: { hasUnread } });
  }

  async markRead(session: ManagedSession): Promise<void> {
    // The session's turn may still add an answer.
    if (session.isProcessing) return;
    // Without loaded messages the last reply is unknown, and the reading position stays as it was.
    const lastReply = session.messagesLoaded ? lastFinalReply(session.messages)?.id : undefined;
    const isUpToDate = lastReply === undefined || lastReply === session.lastReadMessageId;
    // Spares the save when nothing would change, as when a window shows a session that is already
    // read.
    if (isUpToDate && !session.hasUnread) return;
    this.#markedUnread.delete(session);
    session.lastReadMessageId = lastReply ?? session.lastReadMessageId;
    this.#mark(session, false);
    this.announce();
    await this.#save(session);
  }

  async markUnread(session: ManagedSession): Promise<void> {
    this.#mark(session, true);
    // Added even if the session was unread already, since that flag alone would be cleared at the
    // next look.
    this.#markedUnread.add(session);
    session.lastReadMessageId = undefined;
    this.announce();
    await this.#save(session);
  }

  #save(session: ManagedSession): Promise<void> {
    // Both keys are passed even when undefined, so that a cleared reading position is cleared on
    // disk as well.
    const { hasUnread, lastReadMessageId } = session;
    return this.#engine.history.save(session, { hasUnread, lastReadMessageId });
  }

  async markAllRead(workspaceId: string): Promise<void> {
    // Copied into an array first, because marking changes the very flag that is filtered by.
    const unread = [...this.#engine.sessions.values()].filter(
      (session) => session.workspace.id === workspaceId && countsAsUnread(session) && !session.isProcessing,
    );
    if (!unread.length) return;
    for (const session of unread) this.#mark(session, false);
    // One summary for all of them, rather than one for each session.
    this.announce();
    await Promise.all(unread.map((session) => this.#save(session)));
  }

  getSummary(): UnreadSummary {
    const byWorkspace: Record<string, number> = {};
    // Workspaces without unread sessions appear with 0 instead of being absent.
    for (const { id } of getWorkspaces()) byWorkspace[id] = 0;
    let totalUnreadSessions = 0;
    for (const session of this.#engine.sessions.values()) {
      if (!countsAsUnread(session)) continue;
      byWorkspace[session.workspace.id] = (byWorkspace[session.workspace.id] ?? 0) + 1;
      totalUnreadSessions++;
    }
    // Counts of 2 and 0 become true and false.
    const flags = Object.entries(byWorkspace).map(([id, count]) => [id, count > 0]);
    return { totalUnreadSessions, byWorkspace, hasUnreadByWorkspace: Object.fromEntries(flags) };
  }

  /** Newest first. */
  list(): UnreadSession[] {
    return [...this.#engine.sessions.values()]
      .filter(countsAsUnread)
      .toSorted((a, b) => b.lastMessageAt - a.lastMessageAt)
      .map(({ id, name, workspace, lastMessageAt }) => ({
        sessionId: id,
        title: name ?? '',
        workspaceId: workspace.id,
        workspaceName: workspace.name || workspace.id,
        lastMessageAt,
      }));
  }

  /**
   * Badge and windows are given the same summary, so their numbers agree.
   */
  announce(): void {
    const summary = this.getSummary();
    sessionRuntimeHooks().updateBadgeCount(summary.totalUnreadSessions);
    this.#engine.events.push(RPC_CHANNELS.sessions.UNREAD_SUMMARY_CHANGED, null, summary);
  }

  /**
   * Sets the badge again without sending windows a summary.
   */
  refreshBadge(): void {
    sessionRuntimeHooks().updateBadgeCount(this.getSummary().totalUnreadSessions);
  }
}
