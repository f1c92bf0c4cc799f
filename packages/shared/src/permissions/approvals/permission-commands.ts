import { commandBaseName, hasDangerousArguments, type SimpleCommand } from '../commands/index.ts';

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

const SHELLS = 'bash sh zsh dash ksh fish pwsh powershell cmd osascript'.split(' ');
/** Programs that run another command: allowed once, they would let every dangerous one pass. */
const RUNNERS: ReadonlySet<string> = new Set(
  [
    ...SHELLS,
    'env eval exec command builtin source . xargs parallel nohup nice ionice time timeout watch setsid stdbuf script',
    'strace busybox doas pkexec chroot',
  ]
    .join(' ')
    .split(' '),
);

/** Whether an approval of this command can cover a later one. */
export function canBeRemembered(command: string): boolean {
  const program = getBaseCommand(command);
  const name = commandBaseName(program);
  const isAssignment = /^\w+=/.test(program);
  return !isDangerousCommand(command) && !isAssignment && !DANGEROUS_COMMANDS.includes(name) && !RUNNERS.has(name);
}

/** The options with which an interpreter takes its program from the line itself. */
const INLINE_CODE: readonly [name: RegExp, option: RegExp][] = [
  [/^python[\d.]*$/, /^-[A-Za-z]*c/],
  [/^(?:node|bun|deno)$/, /^-[a-z]*[ep]|^--(?:eval|print)|^eval$|(?:^|=)data:/],
  [/^(?:perl|ruby)[\d.]*$/, /^-[\w]*[eE]/],
  [/^php[\d.]*$/, /^-[rRBE]/],
];

/** Whether the names of files could become the very words that decide about consent: "git pus?", "node *". */
function hidesArguments({ words }: SimpleCommand, base: string): boolean {
  const [, first] = words;
  const patterns = words.filter(({ isPattern }) => isPattern);
  if (!first || patterns.length === 0) return false;
  if (base === 'git') return first.isPattern || first.value.startsWith('-');
  if (base.endsWith('awk')) return true;
  const hasRiskyOptions = base === 'find' || INLINE_CODE.some(([name]) => name.test(base));
  return hasRiskyOptions && patterns.some(({ text }) => /^[*?[]/.test(text));
}

const NEVER_IN_PASSING: ReadonlySet<string> = new Set([...DANGEROUS_COMMANDS, ...SHELLS]);
const MESSAGE_OPTION = /^-\w*m$|^--message$/;

/**
 * Many programs start another one when they are told to: "docker exec x rm -rf /", "git submodule foreach 'rm -rf .'",
 * "tar --to-command=sh". A message may begin with any word.
 */
function startsAnother(args: readonly string[]): boolean {
  const started = (arg: string) => /^(?:[\w-]+=)*!?\s*(\S*)/.exec(arg)?.[1] ?? '';
  return args.some(
    (arg, index) => NEVER_IN_PASSING.has(commandBaseName(started(arg))) && !MESSAGE_OPTION.test(args[index - 1] ?? ''),
  );
}

/** What must be asked for each time, however often its program was allowed. */
export function needsConsentEachTime(command: SimpleCommand): boolean {
  const base = commandBaseName(command.name);
  const args = command.words.slice(1).map(({ value }) => value);
  if (DANGEROUS_COMMANDS.includes(base) || RUNNERS.has(base) || hasDangerousArguments(command)) return true;
  if (hidesArguments(command, base) || startsAnother(args)) return true;
  // Options may stand between the two words, and an alias given with "-c" runs anything.
  if (base === 'git') return args.some((arg) => isDangerousCommand(`git ${arg}`) || /^-c|^--(?:config|exec)/.test(arg));
  return INLINE_CODE.some(
    ([name, option]) => name.test(base) && (runsItsInput(args) || args.some((arg) => option.test(arg))),
  );
}

/** Without a file, or with one that is its standard input, an interpreter runs what it is fed. */
function runsItsInput(args: readonly string[]): boolean {
  const file = args.find((arg) => arg === '-' || !arg.startsWith('-'));
  return file === undefined || /^-$|(?:^|\/)(?:stdin|fd\/\d+)$/.test(file);
}
