import { debug } from '../../utils/debug.ts';
import { isAbsolute } from 'node:path';
import {
  ADVICE_TIME_MS,
  extractBashWriteTarget,
  extractPowerShellWriteTarget,
  formatBashRejectionMessage,
  getBashRejectionReason,
  getPathHint,
  type BashRejectionReason,
  withinTime,
} from '../commands/index.ts';
import { expandHome, isGitPath, isPathWithinDirectory, workTreeAround } from './mode-paths.ts';
import type { MergedPermissionsConfig } from '../rules/permissions-config.ts';

export type GateResult = { allowed: true } | { allowed: false; reason: string };

export interface SessionFolders {
  plansFolderPath?: string | undefined;
  dataFolderPath?: string | undefined;
}

const REDIRECT_TOKEN = /(?:^|[\s;|&(])\d*>>?(?![=>])/;
const WRITE_CMDLET = /\b(?:Out-File|Set-Content|Add-Content)\b/i;

export const looksLikePotentialWrite = (command: string): boolean =>
  REDIRECT_TOKEN.test(command) || WRITE_CMDLET.test(command);

/** Explore runs what only reads, and lets its output go into the session's own folders. */
export function gateBash(command: unknown, config: MergedPermissionsConfig, folders: SessionFolders): GateResult {
  if (typeof command !== 'string') {
    const way = `Switch to Ask or Allow All mode (${config.shortcutHint}) to run it.`;
    return { allowed: false, reason: `Bash command is missing or invalid. ${way}` };
  }
  const written: string[] = [];
  const rejection = getBashRejectionReason(command, config, (path) => {
    written.push(path);
    return isInSessionFolder(path, folders);
  });
  if (!rejection) return refuseInWorkTree(written, folders) ?? { allowed: true };
  const target = outsideTarget(command, rejection, folders);
  if (target === undefined) return { allowed: false, reason: formatBashRejectionMessage(rejection, config) };
  if (isGitPath(target)) return refuseGitWrite(target, config);
  debug(`[Mode] Write target "${target}" is not in plans or data folder`);
  const heading = 'Write blocked (Explore mode) - target not in allowed folders:';
  return { allowed: false, reason: folderMessage(heading, target, config, folders) };
}

/** A clone in the session's folders is a project like any other. */
export function refuseInWorkTree(
  paths: string[],
  { plansFolderPath, dataFolderPath }: SessionFolders,
): GateResult | undefined {
  const workTree = [plansFolderPath, dataFolderPath]
    .flatMap((folder) => (folder ? paths.map((path) => workTreeAround(path, folder)) : []))
    .find(Boolean);
  if (!workTree) return undefined;
  const reason = `Write blocked (Explore mode) - ${workTree} is a repository, whose files can make git run programs. Write outside it.`;
  return { allowed: false, reason };
}

/** A relative path hangs on the folder that the shell is in by then, so it is never inside. */
function isInSessionFolder(path: string, { plansFolderPath: plans, dataFolderPath: data }: SessionFolders): boolean {
  if (!isAbsolute(expandHome(path)) || isGitPath(path)) return false;
  // Behind a link, which a script may have made there, ".." leads up from where the link points.
  if (path.split(/[\\/]/).includes('..')) return false;
  const name =
    plans && isPathWithinDirectory(path, plans) ? 'plans' : data && isPathWithinDirectory(path, data) ? 'data' : '';
  if (name) debug(`[Mode] Allowing write to ${name} folder: ${path}`);
  return name !== '';
}

/** The file that a refused line would write elsewhere, for the message. */
function outsideTarget(command: string, rejection: BashRejectionReason, folders: SessionFolders): string | undefined {
  if (!folders.plansFolderPath && !folders.dataFolderPath) return undefined;
  if (rejection.type === 'dangerous_operator') return rejection.target;
  if (rejection.type === 'parse_error' && rejection.isUndecided) return undefined;
  const target = findTargetInText(command, rejection);
  // A write into the folders was no reason to refuse; something else in the line was.
  return target !== undefined && !isInSessionFolder(target, folders) ? target : undefined;
}

/** Where a line could be read, its tree has told every redirection, and only a writing cmdlet is left. */
function findTargetInText(command: string, { type }: BashRejectionReason): string | undefined {
  const isWrite = type === 'parse_error' ? looksLikePotentialWrite(command) : WRITE_CMDLET.test(command);
  if (!isWrite) return undefined;
  try {
    const target = withinTime(ADVICE_TIME_MS, () => extractBashWriteTarget(command));
    return target ?? extractPowerShellWriteTarget(command);
  } catch {
    return undefined;
  }
}

export const refuseGitWrite = (path: string, { displayName, shortcutHint }: MergedPermissionsConfig): GateResult => ({
  allowed: false,
  reason: `Writing to ${path} is blocked in ${displayName}: what stands in ".git" or beside a "HEAD" can make git run programs. Switch to Ask or Allow All mode (${shortcutHint}) to make changes.`,
});

export function folderMessage(
  heading: string,
  target: string,
  { shortcutHint }: MergedPermissionsConfig,
  { plansFolderPath: plans, dataFolderPath: data }: SessionFolders,
): string {
  const hint = plans && getPathHint(target, plans);
  return [
    heading,
    '',
    `  Target: ${target}`,
    ...(plans ? [`  Plans:  ${plans}`] : []),
    ...(data ? [`  Data:   ${data}`] : []),
    ...(hint ? ['', hint] : []),
    '',
    'Allowed paths in Explore mode:',
    ...(plans ? [`• For plans, write to: ${plans}`] : []),
    ...(data ? [`• For data output, write to: ${data}`] : []),
    `• Or ask the user to switch to Ask or Auto mode (${shortcutHint}) to enable writes anywhere`,
  ].join('\n');
}
