/*
 * Makes, updates and revokes public links, and keeps their record on the sessions. An operation
 * finds its session in memory, loads the stored messages, builds one body and sends it to the
 * viewer; the outcome then goes into memory, events and history. The `sharedId` in memory decides
 * who holds a share: apart from an explicit revocation, a link is ended only when no undeleted
 * session holds it. Links that could not be ended on deletion wait in `#openLinks` for another
 * attempt.
 */
import { isPathSegment } from '@velto/core/path-segment';
import type { ShareOptions, ShareResult } from '@velto/shared/protocol/sessions';
import { loadSessionInSlices } from '@velto/shared/sessions/storage';
import type { StoredSession } from '@velto/shared/sessions/types';
import { say, tell, tellFailure } from '@velto/shared/i18n/say';
import { getWorkspaceAllowedDirs } from '../../domain/workspaces.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { OpenLinks } from './open-links.ts';
import { buildShareBody, type ShareBody } from './share-body.ts';
import { ShareViewer, type Share } from './viewer.ts';

/**
 * Shorter than the viewer's usual limit for a revocation, because the deletion of a session waits
 * for it.
 */
const REVOKE_ON_DELETION_MS = 5000;
/**
 * The keys are present with undefined values on purpose: assigning an object without them would
 * leave the old share in place.
 */
const UNSHARED = { sharedUrl: undefined, sharedId: undefined, shareMode: undefined, sharedMessageIds: undefined };

const shareOf = ({ sharedId, sharedUrl }: ManagedSession): Share | undefined =>
  sharedId ? { sharedId, sharedUrl } : undefined;
const recordedScopeOf = ({ shareMode, sharedMessageIds }: ManagedSession): ShareOptions => ({
  mode: shareMode,
  messageIds: sharedMessageIds,
});

/** Public links to sessions. All sessions of a chain hold the same share. Failures are answers, never thrown. */
export class SessionSharing {
  readonly #engine: SessionRecords;
  readonly #viewer: ShareViewer;
  readonly #openLinks = new OpenLinks(async (share) => {
    // The deletion may have failed too, and the session is there again.
    if (!this.#holders(share).length) await this.#viewer.revoke(share);
  });

  constructor(engine: SessionRecords, viewerUrl?: string) {
    this.#engine = engine;
    this.#viewer = new ShareViewer(viewerUrl);
  }

  /**
   * Looks at the configured address only and does not contact the service.
   */
  check(): ShareResult {
    try {
      this.#viewer.assertSetUp();
      return { success: true };
    } catch (error) {
      return tellFailure(error);
    }
  }

  share(sessionId: string, options: ShareOptions = {}): Promise<ShareResult> {
    return this.#operate(sessionId, async (session) => {
      // Comes first, so that without a viewer nothing is loaded, encrypted or sent.
      this.#viewer.assertSetUp();
      const stored = await this.#load(session, [sessionId]);
      const share = await this.#viewer.create(await bodyOf(session, stored, options));
      // An empty list means the whole session, so it is recorded as no selection at all.
      const messageIds = options.messageIds?.length ? options.messageIds : undefined;
      return this.#record(stored, share, { ...options, messageIds });
    });
  }

  /** Several sessions as one transcript, under the name of the first. */
  async shareChain(sessionIds: string[], options: ShareOptions = {}): Promise<ShareResult> {
    // The first id names the session that the operation runs on, and its workspace is the one
    // searched for the others.
    if (sessionIds[0] === undefined) return tellFailure('Nothing to share');
    return this.#operate(sessionIds[0], async (first) => {
      this.#viewer.assertSetUp();
      const stored = await this.#load(first, sessionIds);
      const body = await bodyOf(first, stored, options);
      const share = await this.#viewer.create(body, say('engine.share.threadTooLarge').words);
      return this.#record(stored, share, { mode: options.mode });
    });
  }

  /** The PIN is kept nowhere, so an update brings its own. A selection stays that selection unless told otherwise. */
  update(sessionId: string, options: ShareOptions = {}): Promise<ShareResult> {
    return this.#operateOnShare(sessionId, async (session, share) => {
      // Giving either field replaces the whole recorded scope. With `{ mode: 'full' }` alone,
      // recorded message ids are dropped and the whole session is uploaded; with only a PIN, mode
      // and ids both come from the record.
      const { mode, messageIds } = options.mode || options.messageIds ? options : recordedScopeOf(session);
      const stored = await this.#load(session, [sessionId]);
      await this.#viewer.update(share, await bodyOf(session, stored, { ...options, mode, messageIds }));
      return { success: true, url: share.sharedUrl };
    });
  }

  revoke(sessionId: string): Promise<ShareResult> {
    return this.#operateOnShare(sessionId, async (_session, share) => {
      // Has to succeed before any record is cleared. If it throws, the sessions keep the link and
      // the user can try again.
      await this.#viewer.revoke(share);
      await Promise.all(this.#holders(share).map((holder) => this.#clear(holder)));
      return { success: true };
    });
  }

  /** For a session that is being deleted; the deletion goes on whatever the service says. */
  async release(session: ManagedSession): Promise<void> {
    const share = shareOf(session);
    // The session must be marked as deleted by now, or it would count as a holder itself and its
    // link would stay. Other members of a chain keep the link alive.
    if (!share || this.#holders(share).length) return;
    try {
      await this.#viewer.revoke(share, REVOKE_ON_DELETION_MS);
      Object.assign(session, UNSHARED);
      // The session's folder may turn out to stay, and the session with it.
      this.#engine.events.emit(session, 'session_unshared', {});
    } catch (error) {
      sessionLogger().warn(`The share of deleted session ${session.id} was not revoked yet:`, error);
      // The share is kept by itself, since the session will be gone by the next attempt.
      this.#openLinks.add(share);
    }
  }

  /** Tries once more to end the links of sessions that are gone. */
  closeOpenLinks(): Promise<void> {
    return this.#openLinks.closeAll();
  }

  async #operate(sessionId: string, run: (session: ManagedSession) => Promise<ShareResult>): Promise<ShareResult> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return tellFailure('Session not found');
    try {
      // The `await` is needed: a promise returned without it would reject outside this `try`, and
      // the caller would get an exception where an answer is expected.
      return await this.#engine.properties.duringOperation(session, () => run(session));
    } catch (error) {
      return tellFailure(error);
    }
  }

  /**
   * Answers for a session without a share before any operation begins on it.
   */
  async #operateOnShare(
    sessionId: string,
    run: (session: ManagedSession, share: Share) => Promise<ShareResult>,
  ): Promise<ShareResult> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return tellFailure('Session not found');
    const share = shareOf(session);
    return share ? this.#operate(sessionId, () => run(session, share)) : tellFailure('Session not shared');
  }

  /** Those of the ids that the session's workspace has; throws when it has none. */
  async #load({ workspace }: ManagedSession, sessionIds: string[]): Promise<StoredSession[]> {
    // A repeated id would put the messages of its session into the transcript twice. Ids that are
    // no plain path segment are dropped before they are used to look below the workspace's folder.
    const ids = [...new Set(sessionIds)].filter(isPathSegment);
    // The last answer may still wait to be written.
    await Promise.all(ids.map((id) => this.#engine.history.flush(id)));
    // Loaded one after another, in the order of the ids: the first one found gives the transcript
    // its header, and the messages follow in this order.
    const stored: StoredSession[] = [];
    for (const id of ids) {
      const session = await loadSessionInSlices(workspace.rootPath, id);
      if (session) stored.push(session);
    }
    if (!stored.length) throw new Error('Session file not found');
    return stored;
  }

  /**
   * Compares ids in memory, not on disk, so a change counts as soon as it is assigned, even before
   * it is saved.
   */
  #holders({ sharedId }: Share): ManagedSession[] {
    return [...this.#engine.sessions.values()].filter((session) => session.sharedId === sharedId && !session.isDeleted);
  }

  async #record(stored: StoredSession[], share: Required<Share>, options: ShareOptions): Promise<ShareResult> {
    const { sessions, events, history } = this.#engine;
    // Looked up again after the upload, because sessions may have been deleted while it ran.
    const holders = stored.flatMap(({ id }) => sessions.get(id) ?? []).filter(({ isDeleted }) => !isDeleted);
    const [first] = holders;
    if (!first) {
      // Deleted during the upload: nobody could ever close this link.
      await this.#viewer.revoke(share);
      return tellFailure('Session not found');
    }
    // Must be gathered before the loop below overwrites the old ids. Keyed by id, so three
    // sessions that shared one old link give one entry and one revocation.
    const replaced = new Map(holders.flatMap((holder) => shareOf(holder) ?? []).map((old) => [old.sharedId, old]));
    const { sharedUrl } = share;
    const fields = { sharedUrl, shareMode: options.mode ?? 'full', sharedMessageIds: options.messageIds };
    // Memory and history also get the `sharedId`, which the event leaves out.
    const changes = { ...fields, ...share };
    for (const holder of holders) {
      Object.assign(holder, changes);
      events.emit(holder, 'session_shared', fields);
    }
    await Promise.all(holders.map((holder) => history.save(holder, changes)));
    // Comes after the new share is assigned, since otherwise the holders would still count for the
    // old link and keep it open. A session outside this chain that holds the old link still keeps
    // it.
    for (const old of replaced.values()) await this.#closeReplaced(first, old);
    return { success: true, url: sharedUrl };
  }

  /** A link that no session names any more would stay open for ever. */
  async #closeReplaced(session: ManagedSession, share: Share): Promise<void> {
    if (this.#holders(share).length) return;
    // The new link works already, so a failure here becomes a warning with the old link and does
    // not fail the share.
    await this.#viewer.revoke(share).catch(() => {
      const notice = tell({ message: say('engine.share.earlierOpen', { link: share.sharedUrl ?? '' }) });
      this.#engine.events.emit(session, 'info', { ...notice, level: 'warning', timestamp: Date.now() });
    });
  }

  /**
   * Memory changes at once, before the save is awaited, so the session stops counting as a holder
   * immediately.
   */
  #clear(session: ManagedSession): Promise<void> {
    Object.assign(session, UNSHARED);
    this.#engine.events.emit(session, 'session_unshared', {});
    return this.#engine.history.save(session, UNSHARED);
  }
}

function bodyOf({ workspace }: ManagedSession, stored: StoredSession[], options: ShareOptions): Promise<ShareBody> {
  // Header fields come from the first session and messages from all of them: three sessions of two
  // messages give one transcript of six.
  const composed = { ...stored[0]!, messages: stored.flatMap(({ messages }) => messages) };
  // Previews may name files in the working folder of any session in the chain, so each such folder
  // is allowed. Sessions without one add nothing.
  const workingFolders = stored.flatMap(({ workingDirectory }) => workingDirectory ?? []);
  return buildShareBody(composed, options, [...getWorkspaceAllowedDirs(workspace.id), ...workingFolders]);
}
