import { commandBaseName } from '../commands/index.ts';

/** The session's "always allow" never stands in for consent to these. */
export const DANGEROUS_COMMANDS: readonly string[] = [
  'rm', 'rmdir', 'sudo', 'su', 'chmod', 'chown', 'chgrp', 'mv', 'cp', 'dd', 'mkfs', 'fdisk', 'parted', 'kill',
  'killall', 'pkill', 'reboot', 'shutdown', 'halt', 'poweroff', 'curl', 'wget', 'ssh', 'scp', 'rsync',
  'git push', 'git reset', 'git rebase', 'git checkout',
]; // prettier-ignore

/** For these the address is remembered: the command itself can reach anything. */
export const NETWORK_COMMANDS: ReadonlySet<string> = new Set(['curl', 'wget']);

const firstWords = (command: string) => /^(?:sudo\s+)?(\S*)\s*(\S*)/.exec(command.trim()) ?? [];

/** The first word, after "sudo"; no other shell syntax is read. */
export const getBaseCommand = (command: string): string => firstWords(command)[1] ?? '';

export function isDangerousCommand(command: string): boolean {
  const [, base = '', next = ''] = firstWords(command).map((word) => word.toLowerCase());
  return DANGEROUS_COMMANDS.includes(base) || DANGEROUS_COMMANDS.includes(`${base} ${next}`);
}

export function extractDomainFromNetworkCommand(command: string): string | null {
  return (/https?:\/\/([^/\s:]+)/.exec(command) ?? /@([^\s:]+)/.exec(command))?.[1] ?? null;
}

/** These run what stands in a file, at once, later or with more rights, and by then it may be another text. */
export const RUNNERS: ReadonlySet<string> = new Set(
  [
    'bash sh zsh dash ash ksh csh tcsh fish nu elvish xonsh pwsh powershell cmd osascript source .',
    'crontab at batch systemctl launchctl schtasks doas pkexec',
  ]
    .join(' ')
    .split(' '),
);

/** Whether an approval of this command of a program can cover a later one. */
export function canBeRemembered(command: string, program: string): boolean {
  const name = commandBaseName(program);
  const isAssignment = /^\w+=/.test(program);
  return !isDangerousCommand(command) && !isAssignment && !DANGEROUS_COMMANDS.includes(name) && !RUNNERS.has(name);
}
