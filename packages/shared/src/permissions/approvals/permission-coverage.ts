import {
  behindTimeout,
  commandBaseName,
  followCommandLine,
  isReadOnly,
  toCommand,
  unsafeCommand,
  type CommandValidationResult,
  type SimpleCommand,
} from '../commands/index.ts';
import { needsConsentEachTime } from './each-time.ts';
import { NamedFiles, type Folders } from './named-files.ts';
import { NETWORK_COMMANDS } from './permission-commands.ts';
import { reachesOnly } from './permission-hosts.ts';
import type { MergedPermissionsConfig } from '../rules/permissions-config.ts';

/** What the user allowed for the rest of the session. */
export interface SessionApprovals {
  isCommandWhitelisted(key: string): boolean;
  isDomainWhitelisted(domain: string): boolean;
}

interface FileRules extends Folders {
  /** Whether no program, however often it was allowed, may be told of the file without a question. */
  grantsRights(filePath: string): boolean;
}

/**
 * Allows a line whose every command only reads or was allowed for good. An approval is for one program, so it must not
 * carry the rest of the line with it: after "npm", `npm test; rm -rf ~` still asks.
 */
export function judgeByApprovals(
  command: string,
  approvals: SessionApprovals,
  { readOnlyBashPatterns, deniedBashPatterns }: MergedPermissionsConfig,
  { grantsRights, ...folders }: FileRules,
): CommandValidationResult {
  const isDenied = ({ text }: SimpleCommand) => deniedBashPatterns.some(({ regex }) => regex.test(text));
  const files = new NamedFiles(folders);
  /** What was allowed for good, which may be told of any file, by the whole command. */
  const approved = new Map<SimpleCommand, SimpleCommand>();
  const isCovered = (command: SimpleCommand, program: SimpleCommand) => {
    if (!program.name || isDenied(command) || isDenied(program)) return false;
    const base = commandBaseName(program.name);
    if (NETWORK_COMMANDS.has(base)) return reachesOnly(program, base, (host) => approvals.isDomainWhitelisted(host));
    if (!approvals.isCommandWhitelisted(program.name) || needsConsentEachTime(program)) return false;
    approved.set(command, program);
    return true;
  };
  const judge = (simple: SimpleCommand) => {
    if (isReadOnly(simple, readOnlyBashPatterns, deniedBashPatterns)) return undefined;
    const program = programOf(simple);
    return isCovered(simple, program) ? undefined : unsafeCommand(program);
  };
  return followCommandLine(command, judge, (simple) => {
    files.follow(simple);
    const program = approved.get(simple);
    return program && files.some(program, grantsRights) ? unsafeCommand(program) : undefined;
  });
}

const PREPARES_SHELL = /^(?:source|\.) \S*\bbin\/activate$/;

/** To the user `timeout 60 npm test` is npm, and what prepares the shell for a Python project a program of its own. */
const programOf = (command: SimpleCommand): SimpleCommand =>
  PREPARES_SHELL.test(command.text) && !command.words[1]?.isPattern
    ? toCommand(command.words.slice(1))
    : behindTimeout(command);
