import type { PermissionRequest } from '../permission-request.ts';
import type { PermissionManager } from '../permission-manager.ts';

/** For these the address is remembered: the command itself can reach anything. */
const NETWORK_COMMANDS: ReadonlySet<string> = new Set(['curl', 'wget']);

/** Kept apart from programs, or allowing the tool "Edit" would allow a program "edit", and the other way round. */
export const toolApprovalKey = (toolName: string, apiCall = ''): string => `tool: ${toolName} ${apiCall}`.trim();

/** What an answer of "always allow" covers for the rest of the session; says it for the log. */
export function rememberApproval(
  manager: PermissionManager,
  {
    type,
    toolName,
    command,
    uncoveredCommand = command,
  }: Pick<PermissionRequest, 'type' | 'toolName' | 'command' | 'uncoveredCommand'>,
): string | undefined {
  switch (type ?? (toolName === 'Bash' ? 'bash' : undefined)) {
    case 'bash':
      return rememberCommand(manager, uncoveredCommand);
    case 'file_write':
    case 'mcp_mutation':
      return rememberKey(manager, toolApprovalKey(toolName));
    case 'api_mutation':
      return rememberKey(manager, toolApprovalKey(toolName, command));
    default:
      return undefined;
  }
}

function rememberCommand(manager: PermissionManager, command: string): string | undefined {
  const base = manager.getBaseCommand(command);
  if (NETWORK_COMMANDS.has(base)) {
    const domain = manager.extractDomainFromNetworkCommand(command);
    if (!domain) return undefined;
    manager.whitelistDomain(domain);
    return `Added domain "${domain}" to always-allowed domains`;
  }
  return manager.isDangerousCommand(command) ? undefined : rememberKey(manager, base);
}

function rememberKey(manager: PermissionManager, key: string): string | undefined {
  if (!key) return undefined;
  manager.whitelistCommand(key);
  return `Added "${key}" to always-allowed commands`;
}
