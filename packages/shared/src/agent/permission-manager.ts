/*
 * Keeps one session's standing approvals in memory and reads command lines by simple patterns, to
 * name the program, spot a dangerous one and find the host it talks to. The permission mode isn't
 * held here: reading, setting and cycling it pass the session id on to the mode manager. Approvals
 * live in two sets of lower-cased keys, which answer what isCoveredByApprovals asks of its
 * SessionApprovals.
 */
import { cyclePermissionMode, getPermissionMode, setPermissionMode } from './mode-manager.ts';
import type { PermissionMode } from './mode-types.ts';

export interface PermissionManagerConfig {
  workspaceId: string;
  sessionId: string;
  workingDirectory?: string;
  plansFolderPath?: string;
  dataFolderPath?: string;
}

/** The session's "always allow" never stands in for consent to these. */
export const DANGEROUS_COMMANDS: readonly string[] = [
  'rm', 'rmdir', 'sudo', 'su', 'chmod', 'chown', 'chgrp', 'mv', 'cp', 'dd', 'mkfs', 'fdisk', 'parted', 'kill',
  'killall', 'pkill', 'reboot', 'shutdown', 'halt', 'poweroff', 'curl', 'wget', 'ssh', 'scp', 'rsync',
  'git push', 'git reset', 'git rebase', 'git checkout',
]; // prettier-ignore

/** One agent's handle on its session's permissions, with what the user allowed for good. */
export class PermissionManager {
  #config: PermissionManagerConfig;
  #commands = new Set<string>();
  #domains = new Set<string>();

  constructor(config: PermissionManagerConfig) {
    // A shallow copy, so that the later path updates don't change the caller's object.
    this.#config = { ...config };
  }

  getSessionId(): string {
    return this.#config.sessionId;
  }

  getPermissionMode(): PermissionMode {
    return getPermissionMode(this.#config.sessionId);
  }

  setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.#config.sessionId, mode);
  }

  cyclePermissionMode(enabledModes?: PermissionMode[]): PermissionMode {
    return cyclePermissionMode(this.#config.sessionId, enabledModes);
  }

  updateWorkingDirectory(path: string): void {
    this.#config.workingDirectory = path;
  }

  updatePlansFolderPath(path: string): void {
    this.#config.plansFolderPath = path;
  }

  /** The first word, after "sudo"; no other shell syntax is read. */
  getBaseCommand(command: string): string {
    return /^(?:sudo\s+)?(\S*)/.exec(command.trim())?.[1] ?? '';
  }

  /**
   * A hit is either the program alone or the program with the word after it: "sudo rm x" has the
   * base "rm" and hits at once, while "git push origin" misses as "git" and hits as "git push".
   */
  isDangerousCommand(command: string): boolean {
    const base = this.getBaseCommand(command);
    if (DANGEROUS_COMMANDS.includes(base.toLowerCase())) return true;
    const rest = command.slice(command.indexOf(base) + base.length);
    const next = /\S+/.exec(rest)?.[0];
    return next !== undefined && DANGEROUS_COMMANDS.includes(`${base} ${next}`.toLowerCase());
  }

  /**
   * A web address counts first, then what follows an "@": "scp notes me@box:/tmp" gives "box". The
   * host ends at a colon, so a port is not part of it; null means that neither form was found.
   */
  extractDomainFromNetworkCommand(command: string): string | null {
    return (/https?:\/\/([^/\s:]+)/.exec(command) ?? /@([^\s:]+)/.exec(command))?.[1] ?? null;
  }

  isCommandWhitelisted(key: string): boolean {
    return this.#commands.has(key.toLowerCase());
  }

  whitelistCommand(key: string): void {
    this.#commands.add(key.toLowerCase());
  }

  isDomainWhitelisted(domain: string): boolean {
    return this.#domains.has(domain.toLowerCase());
  }

  whitelistDomain(domain: string): void {
    this.#domains.add(domain.toLowerCase());
  }

  clearWhitelists(): void {
    this.#commands.clear();
    this.#domains.clear();
  }

  getWhitelistedCommands(): Set<string> {
    // A copy, so that a caller can't approve a command by adding to it.
    return new Set(this.#commands);
  }

  getWhitelistedDomains(): Set<string> {
    return new Set(this.#domains);
  }
}
