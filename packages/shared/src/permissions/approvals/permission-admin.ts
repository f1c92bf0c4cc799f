import { createHash } from 'node:crypto';
import { say, tell } from '../../i18n/say.ts';
import type { AskModePrompt } from '../permission-request.ts';

interface AdminForm {
  pattern: RegExp;
  /** Begins the keys of its texts. */
  text: 'install' | 'replace' | 'package';
  rememberForMinutes: number;
}

const displayName = (token: string) =>
  token
    .slice(token.lastIndexOf('/') + 1)
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');

const FORMS: readonly AdminForm[] = [
  { pattern: /^brew\s+install\s+--cask\s+(\S+)/, text: 'install', rememberForMinutes: 10 },
  { pattern: /^brew\s+upgrade\s+--cask\s+(\S+)/, text: 'replace', rememberForMinutes: 10 },
  { pattern: /^installer\s+-pkg\s+\S.*\s-target\s+\//, text: 'package', rememberForMinutes: 5 },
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
  const { text, rememberForMinutes } = form;
  const trimmed = command.trim();
  return {
    promptType: 'admin_approval',
    ...tell({
      description: say(`engine.admin.${text}Ask`, { name: token }),
      reason: say(`engine.admin.${text}Reason`),
      impact: say(`engine.admin.${text}Impact`),
    }),
    command: trimmed,
    appName: token ? displayName(token) : 'Installer Package',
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
