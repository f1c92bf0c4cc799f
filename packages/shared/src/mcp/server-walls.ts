import { existsSync } from 'node:fs';
import { withoutGuardedFiles } from '@velto/session-tools-core/runtime/filesystem-isolation';
import type { CommandLine } from '@velto/session-tools-core/runtime/run-child';

/** Such a server's browser puts up walls of its own, for which these systems leave no room behind others. */
const STARTS_BROWSER = /playwright|puppeteer|selenium|chrom|browser/i;
const hasRoomForMore = () =>
  process.platform === 'linux' && !existsSync('/proc/sys/kernel/apparmor_restrict_unprivileged_userns');

const exempt = new Set<string>();
const textOf = ({ command, args }: CommandLine) => [command, ...args].join(' ');

/** For a server that couldn't start behind walls, such as a program from a snap. */
export const exemptFromWalls = (line: CommandLine): void => void exempt.add(textOf(line));

/**
 * The line that starts a local server where the user's keys and sign-ins don't exist: it opens what a model names, in
 * ways that nobody knows here. Undefined where that can't be.
 */
export function putBehindWalls(line: CommandLine, path: string | undefined): CommandLine | undefined {
  const text = textOf(line);
  const isFree = exempt.has(text) || (STARTS_BROWSER.test(text) && !hasRoomForMore());
  return isFree ? undefined : withoutGuardedFiles(line, path);
}
