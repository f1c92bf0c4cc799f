import { randomUUID } from 'node:crypto';
import { type EngineText, say, tell } from '../../i18n/say.ts';
import type { BrowserActionInfo, PermissionQuestion, PermissionRequest } from '../../permissions/permission-request.ts';
import { noteAsked } from '../../permissions/changes/settings-change.ts';
import { listUnconfirmed } from '../../utils/disk/unconfirmed-changes.ts';
import { toText, type ContentChange } from '../../utils/disk/watched-files.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import { coverageOf, rememberApproval } from '../../permissions/approvals/remember-approval.ts';

export interface PendingPermission {
  resolve: (allowed: boolean) => void;
  question: PermissionQuestion;
}

interface PermissionBridgeHost {
  permissionManager: PermissionManager;
  /** Undefined where nobody can answer. */
  getHandler(): ((request: PermissionRequest) => void) | undefined;
  debug(message: string): void;
}

function describeBrowserAction({ action, label, url }: BrowserActionInfo): EngineText {
  if (action === 'send') return say('engine.browserAction.send');
  if (action === 'answer') return say('engine.browserAction.answer', { url: url ?? '' });
  const done = { action: say(`engine.browserAction.${action}`), label };
  return url ? say('engine.browserAction.ask', { ...done, url }) : say('engine.browserAction.askHere', done);
}

/** The questions of one agent that wait for the user. They have no time limit. */
export class PermissionBridge {
  readonly #host: PermissionBridgeHost;
  readonly #pending = new Map<string, PendingPermission>();

  constructor(host: PermissionBridgeHost) {
    this.#host = host;
  }

  /**
   * Undefined when there is nobody to ask. The signal ends a question whose call was cut off. The id of the question is
   * our own: that of its call comes from the model's server, which may give it to two calls, also of two sessions.
   */
  async ask(question: PermissionQuestion, signal?: AbortSignal): Promise<boolean | undefined> {
    const handler = this.#host.getHandler();
    if (!handler) return undefined;
    if (signal?.aborted) return false;
    const requestId = `perm-${randomUUID()}`;
    const { sees: _sees, isExact: _isExact, onAlwaysAllow: _onAlwaysAllow, ...shown } = question;
    const request = { ...shown, requestId, coverage: coverageOf(question) };
    return new Promise<boolean>((resolve) => {
      this.#pending.set(requestId, { resolve, question });
      signal?.addEventListener('abort', () => this.#settle(requestId, false), { once: true });
      handler(request);
    });
  }

  respondToPermission(requestId: string, allowed: boolean, alwaysAllow = false): void {
    const { debug, permissionManager } = this.#host;
    const pending = this.#pending.get(requestId);
    debug(
      `respondToPermission: ${requestId}, allowed=${allowed}, alwaysAllow=${alwaysAllow}, pending=${pending !== undefined}`,
    );
    if (!pending) {
      debug(`No pending permission found for ${requestId}`);
      return;
    }
    if (allowed && alwaysAllow) {
      debug(rememberApproval(permissionManager, pending.question) ?? 'Nothing to remember');
      pending.question.onAlwaysAllow?.();
    }
    debug(`Resolving permission promise for ${requestId}`);
    this.#settle(requestId, allowed);
  }

  /** Shows what a line has made of a file. The answer may come long after its turn, and goes to `answerChange`. */
  showChange(change: ContentChange, line?: string): void {
    const handler = this.#host.getHandler();
    if (!handler) return;
    const requestId = `change-${randomUUID()}`;
    const isUnconfirmed = listUnconfirmed([change.path]).length > 0;
    noteAsked(requestId, change);
    handler({
      requestId,
      type: 'settings_change',
      toolName: 'Bash',
      command: change.path,
      ...tell({ description: say(isUnconfirmed ? 'engine.permission.changedRules' : 'engine.permission.changed') }),
      ...(line && { reason: line }),
      changes: [{ original: toText(change.before), modified: toText(change.after) }],
      coverage: null,
    });
  }

  async requestBrowserActionConfirmation(info: BrowserActionInfo): Promise<boolean> {
    const { action, label, content, onAlwaysAllow } = info;
    const asked = tell({ description: describeBrowserAction(info) });
    const question = { toolName: 'browser_tool', command: label, payload: content, onAlwaysAllow, ...asked };
    const answer = await this.ask({ ...question, coverage: action === 'send' ? { sends: label } : null });
    return answer ?? false;
  }

  /** Asks about every shell command and about nothing else. */
  async checkToolPermission(toolName: string, input: Record<string, unknown>, toolUseId: string) {
    if (toolName !== 'Bash') return { allowed: true, updatedInput: input };
    const command = typeof input.command === 'string' ? input.command : JSON.stringify(input);
    const asked = tell({ description: say('engine.permission.executeInShell', { command }) });
    const allowed = await this.ask({ toolUseId, toolName, command, saysCommand: true, ...asked });
    return { allowed: allowed ?? false, updatedInput: input };
  }

  /** Whoever still waits gets a no. */
  clear(): void {
    for (const requestId of this.#pending.keys()) this.#settle(requestId, false);
  }

  #settle(requestId: string, allowed: boolean) {
    const pending = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    pending?.resolve(allowed);
  }
}
