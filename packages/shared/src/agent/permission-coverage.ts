import { commandBaseName, isReadOnly, judgeCommandLine, type SimpleCommand } from './commands/index.ts';
import { needsConsentEachTime } from './permission-commands.ts';
import { reachesOnly } from './permission-hosts.ts';
import type { MergedPermissionsConfig } from './permissions-config.ts';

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
  { readOnlyBashPatterns, deniedBashPatterns }: MergedPermissionsConfig,
): boolean {
  const isCovered = (simple: SimpleCommand) => {
    if (isReadOnly(simple, readOnlyBashPatterns, deniedBashPatterns)) return true;
    if (!simple.name || deniedBashPatterns.some(({ regex }) => regex.test(simple.text))) return false;
    const base = commandBaseName(simple.name);
    if (NETWORK_COMMANDS.has(base)) return reachesOnly(simple, base, (host) => approvals.isDomainWhitelisted(host));
    return approvals.isCommandWhitelisted(simple.name) && !needsConsentEachTime(simple);
  };
  return judgeCommandLine(command, (simple) =>
    isCovered(simple) ? undefined : { type: 'unsafe_command', command: simple.text },
  ).allowed;
}
