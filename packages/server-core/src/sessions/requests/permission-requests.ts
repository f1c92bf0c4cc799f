/*
 * Carries permission requests from an agent to the windows and the answers back. A request is kept
 * as pending under its session and id, emitted as an event and raised as a need for the user;
 * respond settles it and hands the verdict to the agent. Administrator commands also pass through
 * a broker, which must accept each approval, and may be approved without asking while a remembered
 * window for the same command hash lasts. Pending requests and remembered windows live in memory
 * only.
 */
import type { PermissionRequest } from '@velto/shared/agent/backend/types';
import { answerChange } from '@velto/shared/permissions/changes/settings-change';
import type { PermissionResponseOptions, SessionEventFields } from '@velto/shared/protocol/sessions';
import { PrivilegedExecutionBroker, type PrivilegedRequest } from '../../services/privileged-execution-broker.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { findTool } from '../records/message-records.ts';
import type { SessionRecords } from '../records/records.ts';
import type { ManagedSession } from '../types.ts';
import type { UserRequests } from './user-requests.ts';

type Engine = SessionRecords & { requests: UserRequests };

const MAX_ADMIN_REMEMBER_MINUTES = 60;

type ShownRequest = SessionEventFields['permission_request']['request'];

interface PendingRequest {
  /** What the windows were shown. */
  shown: ShownRequest;
  /** The generation of the turn that waits for the answer. */
  generation: number;
}

/** One administrator command that the user allowed for a while, in one session. */
interface RememberWindow {
  createdAt: number;
  /**
   * In milliseconds since the epoch, and still valid at that very millisecond.
   */
  expiresAt: number;
  sourceRequestId: string;
}

/** Servers that count their tool calls give every session the same ids. */
const pendingKey = (sessionId: string, requestId: string) => `${sessionId}::${requestId}`;
const rememberKey = (sessionId: string, commandHash: string) => `${sessionId}::${commandHash}`;

/**
 * Climbs from a tool call through its parents until one of them is the call of a running
 * background task. A call without a parent belongs to the turn itself and gives false.
 */
function runsInBackground(session: ManagedSession, toolUseId: string | undefined): boolean {
  const parent = toolUseId && findTool(session.messages, toolUseId)?.parentToolUseId;
  if (!parent) return false;
  const tasks = [...session.background.tasks.values()];
  return (
    tasks.some((task) => task.toolUseId === parent && task.status === 'running') || runsInBackground(session, parent)
  );
}

/** Tool calls that wait for the user's yes or no; the agent stays inside the call meanwhile. */
export class PermissionRequests {
  readonly #engine: Engine;
  readonly #broker = new PrivilegedExecutionBroker(sessionLogger());
  readonly #pending = new Map<string, PendingRequest>();
  /**
   * Keyed by session and command hash, so an allowance never reaches another session or another
   * command.
   */
  readonly #remembered = new Map<string, RememberWindow>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  request(session: ManagedSession, request: PermissionRequest): void {
    const { requestId, type } = request;
    sessionLogger().info(`Permission request for session ${session.id}: ${request.toolName}`);
    // Registration comes before the look at remembered windows, because the automatic approval
    // resolves this same request id at the broker.
    const registered = this.#register(session, request);
    const commandHash = registered?.commandHash ?? request.commandHash;
    if (type === 'admin_approval' && commandHash && this.hasActiveAdminRememberApproval(session.id, commandHash)) {
      if (this.#approveRemembered(session, requestId, commandHash)) return;
      // The refusal used the request up; without a new one the user's own answer would skip the broker.
      this.#register(session, request);
    }
    // The broker's own hash and lifetime replace those of the request, and respond later hands
    // that hash back as the expected one. For other kinds of request nothing is registered and the
    // spread adds nothing.
    const ttl = registered && { commandHash, approvalTtlSeconds: registered.approvalTtlSeconds };
    const shown = { ...request, ...ttl, sessionId: session.id };
    this.#pending.set(pendingKey(session.id, requestId), { shown, generation: session.processingGeneration });
    this.#engine.events.emit(session, 'permission_request', { request: shown });
    this.#engine.signals.raise('needsUser', session, 'awaiting-answer');
  }

  /** What a running turn or a sub-agent still waits for: a window that opens meanwhile has not heard of it. */
  getOpen(session: ManagedSession): ShownRequest[] {
    // A settings change stays open whatever the turn does. Other requests close once a stop is
    // requested, and a request from an earlier generation counts only if a background task still
    // runs above it.
    const { id, isProcessing, stopRequested, processingGeneration } = session;
    const isAwaited = ({ generation, shown }: PendingRequest) =>
      shown.type === 'settings_change' ||
      (!stopRequested &&
        ((isProcessing && generation === processingGeneration) || runsInBackground(session, shown.toolUseId)));
    return [...this.#pending.values()]
      .filter((request) => request.shown.sessionId === id && isAwaited(request))
      .map(({ shown }) => shown);
  }

  /** Windows put their cards away when a turn ends; a sub-agent in the background would wait for ever. */
  repeatOpen(session: ManagedSession): void {
    for (const request of this.getOpen(session)) this.#engine.events.emit(session, 'permission_request', { request });
  }

  #register(session: ManagedSession, request: PermissionRequest): PrivilegedRequest | undefined {
    const { requestId, type, command, reason, impact, approvalTtlSeconds } = request;
    // Without a command there is nothing for the broker to bind an approval to.
    if (type !== 'admin_approval' || !command) return undefined;
    return this.#broker.createRequest({
      requestId,
      sessionId: session.id,
      command,
      reason,
      impact,
      approvalTtlSeconds,
    });
  }

  #approveRemembered(session: ManagedSession, requestId: string, commandHash: string): boolean {
    const skip = (reason: string) => {
      sessionLogger().warn(`Remember-window auto-approval skipped for ${requestId}: ${reason}`);
      return false;
    };
    const { agent } = session;
    // Checked before the broker resolves anything, so that no approval is used up with nobody to
    // receive it.
    if (!agent) return skip('no live agent');
    const result = this.#broker.resolveApproval(requestId, true, { expectedCommandHash: commandHash });
    if (!result.ok) return skip(result.reason);
    const details = { sessionId: session.id, requestId, commandHash };
    this.#broker.auditEvent('privileged_auto_approved_remember_window', details);
    // Allows this one call; the last argument keeps it from becoming a standing permission.
    agent.respondToPermission(requestId, true, false);
    return true;
  }

  /** True when the answer reached a live agent. */
  respond(
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: PermissionResponseOptions | null,
  ): boolean {
    const session = this.#engine.sessions.get(sessionId);
    const key = pendingKey(sessionId, requestId);
    const pending = this.#pending.get(key);
    // No call waits for it, and its agent may be gone.
    if (session && pending?.shown.type === 'settings_change') {
      this.#settle(session, requestId);
      return answerChange(requestId, allowed);
    }
    const agent = session?.agent;
    if (!agent) {
      sessionLogger().warn(`Cannot respond to permission - no agent for session ${sessionId}`);
      return false;
    }
    // Two windows may answer the same request; the second answer changes nothing.
    if (!pending && [...this.#pending.values()].some(({ shown }) => shown.requestId === requestId)) {
      // The id is pending in another session, so the answer must not reach this session's agent.
      sessionLogger().warn(`Permission request ${requestId} does not belong to session ${sessionId}`);
      return false;
    }
    // The card goes away before the broker decides, even if it then refuses; the entry read above
    // remains usable after its deletion.
    this.#settle(session, requestId);
    if (pending?.shown.type === 'admin_approval') {
      const { commandHash } = pending.shown;
      const result = this.#broker.resolveApproval(requestId, allowed, { expectedCommandHash: commandHash });
      if (!result.ok) {
        sessionLogger().warn(`Admin approval rejected by broker for ${requestId}: ${result.reason}`);
        // The agent still sits inside the call, so a refusal by the broker must reach it as a no.
        agent.respondToPermission(requestId, false, false);
        return false;
      }
      const minutes = options?.rememberForMinutes;
      // Only a yes that the broker accepted opens a window, and zero or missing minutes open none.
      if (allowed && commandHash && minutes) {
        this.storeAdminRememberApproval(sessionId, commandHash, requestId, minutes);
      }
    }
    sessionLogger().info(`Permission response for ${requestId}: allowed=${allowed}, alwaysAllow=${alwaysAllow}`);
    agent.respondToPermission(requestId, allowed, alwaysAllow);
    return true;
  }

  #settle(session: ManagedSession, requestId: string): void {
    // Deletion succeeds once per request, so a second answer emits no second event.
    const isOpen = this.#pending.delete(pendingKey(session.id, requestId));
    if (isOpen) this.#engine.events.emit(session, 'permission_answered', { requestId });
    // Asks for open requests instead of an empty map, since leftovers of ended turns must not keep
    // the session marked as needing the user.
    if (this.getOpen(session).length === 0) this.#engine.requests.settleNeedsUser(session);
  }

  storeAdminRememberApproval(sessionId: string, commandHash: string, sourceRequestId: string, minutes: number): void {
    // Whole minutes from 1 to 60: 0.5 and NaN become 1, 15.9 becomes 15, and 90 becomes 60.
    const rememberForMinutes = Math.min(Math.max(Math.floor(minutes) || 1, 1), MAX_ADMIN_REMEMBER_MINUTES);
    const createdAt = Date.now();
    const window = { createdAt, expiresAt: createdAt + rememberForMinutes * 60_000, sourceRequestId };
    // A newer approval of the same command replaces the window, so its time starts afresh.
    this.#remembered.set(rememberKey(sessionId, commandHash), window);
    const details = { sessionId, commandHash, sourceRequestId, rememberForMinutes };
    this.#broker.auditEvent('privileged_remember_window_stored', {
      ...details,
      createdAt,
      expiresAt: window.expiresAt,
    });
  }

  hasActiveAdminRememberApproval(sessionId: string, commandHash: string): boolean {
    const key = rememberKey(sessionId, commandHash);
    const window = this.#remembered.get(key);
    if (!window) return false;
    const { expiresAt, sourceRequestId } = window;
    if (Date.now() <= expiresAt) return true;
    // Expired windows are removed when somebody asks for them, not by a timer; the audit event is
    // therefore written at that moment.
    this.#remembered.delete(key);
    const details = { sessionId, commandHash, sourceRequestId, expiresAt };
    this.#broker.auditEvent('privileged_remember_window_expired', details);
    return false;
  }

  forget(sessionId: string): void {
    for (const [key, { shown }] of this.#pending) if (shown.sessionId === sessionId) this.#pending.delete(key);
    for (const key of this.#remembered.keys()) {
      // An empty hash leaves the bare prefix: "s1::" matches "s1::abc" but not "s10::abc".
      if (key.startsWith(rememberKey(sessionId, ''))) this.#remembered.delete(key);
    }
  }

  /**
   * Drops everything silently: no agent gets an answer and no window gets an event.
   */
  dispose(): void {
    this.#pending.clear();
    this.#remembered.clear();
  }
}
