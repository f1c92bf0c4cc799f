import { createHash } from 'node:crypto';
import type { AskModePrompt } from '../permission-request.ts';

interface AdminForm {
  pattern: RegExp;
  describe: (token: string) => string;
  appName: (token: string) => string;
  reason: string;
  impact: string;
  rememberForMinutes: number;
}

const displayName = (token: string) =>
  token
    .slice(token.lastIndexOf('/') + 1)
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');

const FORMS: readonly AdminForm[] = [
  {
    pattern: /^brew\s+install\s+--cask\s+(\S+)/,
    describe: (token) => `Admin approval required for cask install: ${token}`,
    appName: displayName,
    reason: 'Homebrew needs admin access to complete post-install steps.',
    impact: 'May install files in /Applications and system-managed directories.',
    rememberForMinutes: 10,
  },
  {
    pattern: /^brew\s+upgrade\s+--cask\s+(\S+)/,
    describe: (token) => `Admin approval required for cask upgrade: ${token}`,
    appName: displayName,
    reason: 'Homebrew needs admin access to replace app files in protected locations.',
    impact: 'May replace app binaries in /Applications and system-managed directories.',
    rememberForMinutes: 10,
  },
  {
    pattern: /^installer\s+-pkg\s+\S.*\s-target\s+\//,
    describe: () => 'Admin approval required for macOS installer package',
    appName: () => 'Installer Package',
    reason: 'The installer writes files to protected system locations.',
    impact: 'May install system services, app files, or startup items.',
    rememberForMinutes: 5,
  },
];

const APPROVAL_TTL_SECONDS = 120;
/** Anything with which a shell runs, writes or reads more than the one program. */
const MORE_THAN_ONE_PROGRAM = /[;&|<>$`(){}\r\n]/;

function findForm(command: string): { form: AdminForm; token: string } | undefined {
  const text = command.trim().toLowerCase();
  if (MORE_THAN_ONE_PROGRAM.test(text)) return undefined;
  for (const form of FORMS) {
    const match = form.pattern.exec(text);
    if (match) return { form, token: match[1] ?? '' };
  }
  return undefined;
}

/** The only commands that an administrator's approval may be given for. */
export const isAdminCommand = (command: string): boolean => findForm(command) !== undefined;

export function classifyAdminApproval(command: string): AskModePrompt | undefined {
  const found = findForm(command);
  if (!found) return undefined;
  const { form, token } = found;
  const { reason, impact, rememberForMinutes } = form;
  const trimmed = command.trim();
  return {
    promptType: 'admin_approval',
    description: form.describe(token),
    command: trimmed,
    appName: form.appName(token),
    reason,
    impact,
    requiresSystemPrompt: process.platform === 'darwin',
    rememberForMinutes,
    commandHash: createHash('sha256').update(trimmed).digest('hex'),
    approvalTtlSeconds: APPROVAL_TTL_SECONDS,
  };
}

const shellQuote = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;
const scriptText = (text: string) => `"${text.replace(/["\\]/g, '\\$&')}"`;

/** Makes macOS ask for the administrator when the approved command runs. */
export function wrapForMacAdminPrompt(command: string): string {
  if (!/^brew\s/i.test(command)) {
    return `osascript -e ${shellQuote(`do shell script ${scriptText(command)} with administrator privileges`)}`;
  }
  // Homebrew refuses to run as root; it calls sudo itself, which asks through this program when there is no terminal.
  const dialog = `text returned of (display dialog ${scriptText(`Password for: ${command}`)} default answer "" with hidden answer)`;
  const program = `#!/bin/sh\nexec osascript -e ${shellQuote(dialog)}\n`;
  return [
    'askpass=$(mktemp)',
    `printf %s ${shellQuote(program)} > "$askpass"`,
    'chmod 700 "$askpass"',
    `SUDO_ASKPASS="$askpass" ${command}`,
  ]
    .join(' && ')
    .concat('; status=$?; rm -f "$askpass"; (exit $status)');
}
