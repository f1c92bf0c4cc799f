import type { ApprovalCoverage, PermissionQuestion } from '../permission-request.ts';
import { commandBaseName } from '../commands/index.ts';
import {
  canBeRemembered,
  extractDomainFromNetworkCommand,
  getBaseCommand,
  NETWORK_COMMANDS,
} from './permission-commands.ts';

/** Kept apart from programs, or allowing the tool "Edit" would allow a program "edit", and the other way round. */
export const toolApprovalKey = (toolName: string, apiCall = ''): string => `tool: ${toolName} ${apiCall}`.trim();

type Question = Pick<
  PermissionQuestion,
  'type' | 'toolName' | 'command' | 'uncoveredCommand' | 'sees' | 'isExact' | 'coverage'
>;

/** What an answer of "always allow" covers for the rest of the session. The user is told just that. */
export function coverageOf(question: Question): ApprovalCoverage | null {
  const { type, toolName, command, uncoveredCommand = command, isExact = false, coverage } = question;
  if (coverage !== undefined) return coverage;
  switch (type ?? (toolName === 'Bash' ? 'bash' : undefined)) {
    case 'bash':
      return commandCoverage(uncoveredCommand, isExact);
    case 'file_write':
    case 'mcp_mutation':
      return { tool: toolName };
    case 'api_mutation':
      return { tool: `${toolName} ${command}` };
    default:
      return null;
  }
}

/** People leave out "http://" for a server of their own. */
const THIS_MACHINE = /(?<=\s)(?:localhost|127\.0\.0\.1)(?=[:/\s]|$)/;

/** So the rules spell a path with a blank or a backslash, however the line quotes it. */
const QUOTED_PROGRAM = /^'((?:[^']|'\\'')+)'(?= |$)/;

function commandCoverage(command: string, isExact: boolean): ApprovalCoverage | null {
  const program = QUOTED_PROGRAM.exec(command)?.[1]?.replaceAll("'\\''", "'") ?? getBaseCommand(command);
  const isNetwork = NETWORK_COMMANDS.has(commandBaseName(program));
  if (isNetwork && isExact) return { program, isExact };
  if (!isNetwork) return canBeRemembered(command, program) ? { program, ...(isExact && { isExact }) } : null;
  const host = extractDomainFromNetworkCommand(command) ?? THIS_MACHINE.exec(command)?.[0];
  return host ? { host } : null;
}

interface Allowed {
  whitelistDomain(domain: string): void;
  whitelistCommand(command: string): void;
  noteSeen(key: string, things: readonly string[]): void;
}

/** Says it for the log. */
export function rememberApproval(manager: Allowed, question: Question): string | undefined {
  const coverage = coverageOf(question);
  if (!coverage) return undefined;
  if ('host' in coverage) manager.whitelistDomain(coverage.host);
  else if (!('sends' in coverage)) {
    const key = 'tool' in coverage ? toolApprovalKey(coverage.tool) : coverage.program;
    manager.whitelistCommand(key);
    manager.noteSeen(key, question.sees ?? []);
  }
  return `Always allowed from now on: ${JSON.stringify(coverage)}`;
}
