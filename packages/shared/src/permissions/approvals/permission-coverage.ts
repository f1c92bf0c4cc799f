import {
  commandBaseName,
  isReadOnly,
  judgeCommandLine,
  unsafeCommand,
  type CommandJudge,
  type SimpleCommand,
} from '../commands/index.ts';
import { needsConsentEachTime } from './permission-commands.ts';
import { reachesOnly } from './permission-hosts.ts';
import type { MergedPermissionsConfig } from '../rules/permissions-config.ts';

/** What the user allowed for the rest of the session. */
export interface SessionApprovals {
  isCommandWhitelisted(key: string): boolean;
  isDomainWhitelisted(domain: string): boolean;
}

const NETWORK_COMMANDS: ReadonlySet<string> = new Set(['curl', 'wget']);

/**
 * Whether each command of a line only reads or was allowed for good. An approval is for one program, so it must not carry
 * the rest of the line with it: after "npm", `npm test; rm -rf ~` still asks.
 */
export function isCoveredByApprovals(
  command: string,
  approvals: SessionApprovals,
  config: MergedPermissionsConfig,
): boolean {
  return judgeCommandLine(command, judgeWith(approvals, config)).allowed;
}

/** The command for whose sake a line is asked about: in `cd app && npm test` it is `npm test`. */
export function findUncoveredCommand(
  command: string,
  approvals: SessionApprovals,
  config: MergedPermissionsConfig,
): string | undefined {
  const result = judgeCommandLine(command, judgeWith(approvals, config));
  return result.allowed ? undefined : result.reason.command;
}

function judgeWith(
  approvals: SessionApprovals,
  { readOnlyBashPatterns, deniedBashPatterns }: MergedPermissionsConfig,
): CommandJudge {
  const isCovered = (command: SimpleCommand) => {
    if (isReadOnly(command, readOnlyBashPatterns, deniedBashPatterns)) return true;
    if (!command.name || deniedBashPatterns.some(({ regex }) => regex.test(command.text))) return false;
    const base = commandBaseName(command.name);
    if (NETWORK_COMMANDS.has(base)) return reachesOnly(command, base, (host) => approvals.isDomainWhitelisted(host));
    return approvals.isCommandWhitelisted(command.name) && !needsConsentEachTime(command);
  };
  return (command) => (isCovered(command) ? undefined : unsafeCommand(command));
}
