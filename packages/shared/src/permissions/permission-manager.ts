/*
 * Gives an agent one object through which to ask what its session may do and to remember what the
 * user has allowed for good. The mode itself is not kept here but read from the shared mode state
 * by session id, so handles on the same session agree on it. Tool, shell and endpoint checks are
 * passed to the gate and rule modules together with a context record that follows the working
 * directory. Approvals live in this instance, while a module-wide set notes which sessions have
 * any.
 */
import { createLogger } from '../utils/debug.ts';
import { formatBashRejectionMessage, getBashRejectionReason } from './commands/index.ts';
import type { GateResult } from './gate/mode-gate-bash.ts';
import { isApiEndpointAllowed, shouldAllowToolInMode } from './gate/mode-gate.ts';
import { cyclePermissionMode, getPermissionMode, setPermissionMode } from './mode-manager.ts';
import type { PermissionMode } from './mode-types.ts';
import {
  extractDomainFromNetworkCommand,
  getBaseCommand,
  isDangerousCommand,
} from './approvals/permission-commands.ts';
import { permissionsConfigCache, type PermissionsContext } from './rules/permissions-config.ts';

export { DANGEROUS_COMMANDS } from './approvals/permission-commands.ts';

export interface PermissionManagerConfig {
  workspaceId: string;
  sessionId: string;
  workingDirectory?: string;
  plansFolderPath?: string;
  dataFolderPath?: string;
}

export type ToolPermissionResult = GateResult;

const log = createLogger('permissions');

/** Whose user has allowed something for good. */
const withApprovals = new Set<string>();

/** Such an agent does some of what it is told unasked, also when another one tells it. */
export const hasApprovals = (sessionId: string): boolean => withApprovals.has(sessionId);

/** One agent's handle on its session's permissions, with what the user allowed for good. */
export class PermissionManager {
  readonly #config: PermissionManagerConfig;
  readonly #context: PermissionsContext;
  readonly #commands = new Set<string>();
  readonly #domains = new Set<string>();
  /**
   * Grows with each `noteSeen` and is emptied only by `clearWhitelists`; keys are in lower case,
   * as in `#commands`.
   */
  readonly #seen = new Map<string, Set<string>>();

  constructor(config: PermissionManagerConfig) {
    // A copy, because the update methods write to it and the caller's object must not change with
    // them.
    this.#config = { ...config };
    this.#context = { workspaceRootPath: config.workingDirectory ?? '' };
  }

  getSessionId(): string {
    return this.#config.sessionId;
  }

  getPermissionMode(): PermissionMode {
    return getPermissionMode(this.#config.sessionId);
  }

  /**
   * Passes no author, so the change is recorded as 'unknown' and raises no user signal, whereas
   * `cyclePermissionMode` records 'user'.
   */
  setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.#config.sessionId, mode);
  }

  cyclePermissionMode(enabledModes?: PermissionMode[]): PermissionMode {
    return cyclePermissionMode(this.#config.sessionId, enabledModes);
  }

  evaluateToolCall(toolName: string, toolInput: Record<string, unknown>): ToolPermissionResult {
    const { sessionId, plansFolderPath, dataFolderPath } = this.#config;
    const mode = this.getPermissionMode();
    // Built anew for each call, so that an updated plans folder counts from the next tool call on.
    const options = { plansFolderPath, dataFolderPath, permissionsContext: this.#context };
    const result = shouldAllowToolInMode(toolName, toolInput, mode, options);
    if (result.allowed) log.debug('Tool allowed', { sessionId, mode, toolName });
    else log.warn('Tool blocked', { sessionId, mode, toolName, reason: result.reason, toolInput });
    return result;
  }

  /** The refusal in Explore mode, or null. It knows nothing of the plans folder. */
  checkBashCommand(command: string): string | null {
    if (this.getPermissionMode() !== 'safe') return null;
    const config = permissionsConfigCache.getMergedConfig(this.#context);
    const rejection = getBashRejectionReason(command, config);
    return rejection ? formatBashRejectionMessage(rejection, config) : null;
  }

  /**
   * True only in 'ask': Explore refuses through `checkBashCommand` instead, and 'allow-all' does
   * not prompt.
   */
  requiresBashPermission(command: string): boolean {
    return this.getPermissionMode() === 'ask' && this.isDangerousCommand(command);
  }

  /**
   * The current mode is not handed on, so a caller has to decide itself when this answer matters.
   */
  isApiEndpointAllowed(method: string, path?: string): boolean {
    return isApiEndpointAllowed(method, path, this.#context);
  }

  getBaseCommand(command: string): string {
    return getBaseCommand(command);
  }

  isDangerousCommand(command: string): boolean {
    return isDangerousCommand(command);
  }

  extractDomainFromNetworkCommand(command: string): string | null {
    return extractDomainFromNetworkCommand(command);
  }

  get workingDirectory(): string {
    return this.#config.workingDirectory ?? '';
  }

  /**
   * Config and context must move together. The context is changed in place, so whoever holds it
   * from `getPermissionsContext` sees the new path too.
   */
  updateWorkingDirectory(path: string): void {
    this.#config.workingDirectory = path;
    this.#context.workspaceRootPath = path;
  }

  updatePlansFolderPath(path: string): void {
    this.#config.plansFolderPath = path;
  }

  /** The live record, not a copy. */
  getPermissionsContext(): PermissionsContext {
    return this.#context;
  }

  isCommandWhitelisted(key: string): boolean {
    return this.#commands.has(key.toLowerCase());
  }

  /**
   * Also marks the session for `hasApprovals`; `noteSeen` alone does not.
   */
  whitelistCommand(key: string): void {
    this.#commands.add(key.toLowerCase());
    withApprovals.add(this.#config.sessionId);
  }

  /** The places and texts with which the user has allowed it. */
  seenWith(key: string): ReadonlySet<string> {
    return this.#seen.get(key.toLowerCase()) ?? new Set();
  }

  noteSeen(key: string, things: readonly string[]): void {
    // Merges into a new set, so one handed out earlier by `seenWith` does not grow.
    this.#seen.set(key.toLowerCase(), new Set([...this.seenWith(key), ...things]));
  }

  isDomainWhitelisted(domain: string): boolean {
    return this.#domains.has(domain.toLowerCase());
  }

  whitelistDomain(domain: string): void {
    this.#domains.add(domain.toLowerCase());
    withApprovals.add(this.#config.sessionId);
  }

  clearWhitelists(): void {
    this.#commands.clear();
    this.#domains.clear();
    this.#seen.clear();
    // The mark goes with the approvals, or `hasApprovals` would go on answering true for this
    // session.
    withApprovals.delete(this.#config.sessionId);
  }

  /**
   * A copy, so a caller can neither add an approval through it nor lose its contents when the
   * lists are cleared.
   */
  getWhitelistedCommands(): Set<string> {
    return new Set(this.#commands);
  }

  getWhitelistedDomains(): Set<string> {
    return new Set(this.#domains);
  }
}
