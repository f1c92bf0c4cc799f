/*
 * Holds requests for privileged commands until somebody answers them, and says whether the answer
 * counts. `createRequest` hashes the command, judges it by the policy and stores both under the
 * request's id. `resolveApproval` takes the entry out again and checks hash, policy and time in
 * that order. Both write to the audit log through one chain of promises, so its lines keep the
 * order of the calls. Nothing here runs a command, and pending requests live only in memory.
 */
import { createHash } from 'node:crypto';
import { appendFile, mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { isAdminCommand } from '@velto/shared/permissions/approvals/permission-admin';
import type { Logger } from '../platform/types.ts';

export const DEFAULT_APPROVAL_TTL_SECONDS = 120;
export const AUDIT_LOG_PATH = join(homedir(), '.velto', 'logs', 'privileged-actions.jsonl');

interface PrivilegedRequestInput {
  requestId: string;
  sessionId: string;
  command: string;
  reason?: string;
  impact?: string;
  approvalTtlSeconds?: number;
}

/**
 * `createdAt` and `expiresAt` are milliseconds since 1970, while the time to live is in seconds.
 */
export interface PrivilegedRequest extends PrivilegedRequestInput {
  commandHash: string;
  approvalTtlSeconds: number;
  createdAt: number;
  expiresAt: number;
}

type PolicyResult = { allowed: true } | { allowed: false; reason: string };
type ApprovalResult = { ok: true; request: PrivilegedRequest } | { ok: false; reason: string };

/**
 * The verdict of the policy is kept from the creation on and not worked out again at the approval.
 */
interface PendingRequest {
  request: PrivilegedRequest;
  policy: PolicyResult;
}

const POLICY_REFUSAL =
  'Privileged execution policy only allows brew cask install/upgrade and installer -pkg -target / commands';

/**
 * The text is hashed as it stands, so even one more space gives another hash.
 */
export const hashCommand = (command: string): string => createHash('sha256').update(command, 'utf8').digest('hex');

export function validatePolicy(command: string): PolicyResult {
  return isAdminCommand(command) ? { allowed: true } : { allowed: false, reason: POLICY_REFUSAL };
}

/**
 * Guards commands that need administrator rights: an approval counts for one exact command, for a short time,
 * and leaves a line in the audit log.
 */
export class PrivilegedExecutionBroker {
  readonly #logger: Pick<Logger, 'warn'>;
  readonly #auditLogPath: string;
  /**
   * By request id; a second request with the same id takes the place of the first.
   */
  readonly #pending = new Map<string, PendingRequest>();
  /** One line after the other, or the log could tell of an approval before its request. */
  #written: Promise<void> = Promise.resolve();

  constructor(logger: Pick<Logger, 'warn'>, auditLogPath = AUDIT_LOG_PATH) {
    this.#logger = logger;
    this.#auditLogPath = auditLogPath;
  }

  createRequest(input: PrivilegedRequestInput): PrivilegedRequest {
    const approvalTtlSeconds = input.approvalTtlSeconds ?? DEFAULT_APPROVAL_TTL_SECONDS;
    const createdAt = Date.now();
    // The default of 120 seconds adds 120,000 milliseconds.
    const expiresAt = createdAt + approvalTtlSeconds * 1000;
    const commandHash = hashCommand(input.command);
    // The input is spread first, so that the values worked out here win over fields of the same
    // name.
    const request = { ...input, commandHash, approvalTtlSeconds, createdAt, expiresAt };
    const policy = validatePolicy(input.command);
    // A command against the policy is stored too. Its refusal comes only when it is resolved, and
    // then leaves its own line in the log.
    this.#pending.set(input.requestId, { request, policy });
    const { requestId, sessionId, command } = input;
    this.auditEvent('privileged_request_created', {
      requestId,
      sessionId,
      commandHash,
      command,
      policyAllowed: policy.allowed,
      policyReason: policy.allowed ? undefined : policy.reason,
      createdAt,
      expiresAt,
    });
    return request;
  }

  /** A request can be resolved once, whatever the outcome. */
  resolveApproval(
    requestId: string,
    approved: boolean,
    options: { expectedCommandHash?: string } = {},
  ): ApprovalResult {
    const pending = this.#pending.get(requestId);
    if (!pending) return { ok: false, reason: 'No pending privileged request found' };
    // Removed before any check, so a wrong hash or a late answer uses up the request as well, and
    // a new one has to be created.
    this.#pending.delete(requestId);
    const { request, policy } = pending;
    const { sessionId, commandHash, expiresAt } = request;
    // Logs the refusal together with the ids, so that no refusal below can leave without its line.
    const refuse = (event: string, payload: Record<string, unknown>, reason: string): ApprovalResult => {
      this.auditEvent(event, { requestId, sessionId, ...payload });
      return { ok: false, reason };
    };
    const { expectedCommandHash } = options;
    // Without an expected hash nothing is compared. With one, the approval is tied to the very
    // command that was stored.
    if (expectedCommandHash !== undefined && expectedCommandHash !== commandHash) {
      const hashes = { expectedCommandHash, actualCommandHash: commandHash };
      return refuse(
        'privileged_request_hash_mismatch',
        hashes,
        'Command hash mismatch for privileged approval request',
      );
    }
    // Stands before the look at `approved`, so no approval can override the policy.
    if (!policy.allowed) {
      const details = { commandHash, policyReason: policy.reason };
      return refuse('privileged_request_blocked_by_policy', details, policy.reason);
    }
    const resolvedAt = Date.now();
    // The last millisecond still counts. A denial that comes too late is logged as expired too.
    if (resolvedAt > expiresAt) {
      return refuse('privileged_request_expired', { commandHash, expiresAt }, 'Privileged approval request expired');
    }
    const event = approved ? 'privileged_request_approved' : 'privileged_request_denied';
    this.auditEvent(event, { requestId, sessionId, commandHash, resolvedAt });
    // A denial gives `ok: true` as well: it says that the answer was taken, not what it was.
    return { ok: true, request };
  }

  /** Nobody waits for the log; a line that cannot be written is reported and dropped. */
  auditEvent(event: string, payload: Record<string, unknown>): void {
    // The time is taken at the call and not at the writing, which may come later. Fields that are
    // undefined, such as `policyReason` of an allowed command, are left out by `JSON.stringify`.
    const line = `${JSON.stringify({ timestamp: new Date().toISOString(), event, ...payload })}\n`;
    // The catch stands at the end of each link, so the chain is never left rejected and one failed
    // line does not stop those after it.
    this.#written = this.#written
      .then(() => this.#append(line))
      .catch((error: unknown) => this.#logger.warn('[PrivilegedExecutionBroker] Failed to write audit log:', error));
  }

  async #append(line: string): Promise<void> {
    // Does nothing if the folder is there, and brings it back if it was deleted meanwhile.
    await mkdir(dirname(this.#auditLogPath), { recursive: true });
    // The mode lets only the owner read and write, and takes effect only when the file is created.
    await appendFile(this.#auditLogPath, line, { encoding: 'utf8', mode: 0o600 });
  }
}
