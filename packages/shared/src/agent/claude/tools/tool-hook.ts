import { getRtkEnabled } from '../../../config/settings.ts';
import { getSessionDataPath, getSessionPlansPath } from '../../../sessions/paths.ts';
import { debug } from '../../../utils/debug.ts';
import { extractWorkspaceSlug } from '../../../workspaces/plugin-manifest.ts';
import type { AgentAutomations, AgentSession } from '../../backend/types.ts';
import { getPermissionMode, getPermissionModeDiagnostics } from '../../../permissions/mode-manager.ts';
import type { PermissionManager } from '../../../permissions/permission-manager.ts';
import { blockWithReason, runPreToolUseChecks, type PreToolUseCheckResult } from '../../pre-tool-use.ts';
import type { PrerequisiteManager } from '../../managers/prerequisite-manager.ts';
import { getRtkPath } from '../../pre-tool-use/rtk.ts';
import type { SourceManager } from '../../managers/source-manager.ts';
import { checkImageRead } from './image-read.ts';
import type { PermissionBridge } from './permission-bridge.ts';
import type { PreToolUseInput, ToolHookResult } from '../sdk-types.ts';

/** What the decision about a tool call needs of its agent. */
export interface ToolHookHost {
  sessionId: string;
  session: AgentSession | undefined;
  workspace: { id: string; rootPath: string };
  workingDirectory: string;
  sourceManager: SourceManager;
  permissionManager: PermissionManager;
  prerequisiteManager: PrerequisiteManager;
  permissions: PermissionBridge;
  automations: AgentAutomations | undefined;
  onImageResize?: (filePath: string, maxSizeBytes: number) => Promise<string | null>;
  onSourceActivationRequest: ((sourceSlug: string) => Promise<boolean>) | undefined;
  debug(message: string): void;
}

type Prompt = Extract<PreToolUseCheckResult, { type: 'prompt' }>;
type SourceNeeded = Extract<PreToolUseCheckResult, { type: 'source_activation_needed' }>;

const GO_ON: ToolHookResult = { continue: true };

const changed = (updatedInput: Record<string, unknown>): ToolHookResult => ({
  continue: true,
  hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput },
});

const block = (reason: string): ToolHookResult => ({ continue: false, decision: 'block', reason });

/** Decides about one tool call of the model; it may wait for the user. */
export async function decideToolCall(
  call: PreToolUseInput,
  host: ToolHookHost,
  signal?: AbortSignal,
): Promise<ToolHookResult> {
  const { tool_name: toolName, tool_use_id: toolUseId } = call;
  // A call that can't be told from others can't be checked either.
  if (!toolName || !toolUseId) return blockWithReason('The call names no tool or has no id.');
  const input = (call.tool_input ?? {}) as Record<string, unknown>;
  if (toolName === 'Read') {
    host.prerequisiteManager.trackReadTool(input);
    const image = await checkImageRead(input.file_path, host);
    if (image)
      return 'refuse' in image ? blockWithReason(image.refuse) : changed({ ...input, file_path: image.redirectTo });
  }
  const result = runPreToolUseChecks(contextOf(toolName, input, host));
  switch (result.type) {
    case 'modify':
      return changed(result.input);
    case 'block':
      reportBlock(toolName, result.reason, host);
      return blockWithReason(result.reason);
    case 'source_activation_needed':
      return block(await activateSource(result, host));
    case 'prompt':
      return askUser(toolName, toolUseId, result, host, signal);
    default:
      return GO_ON;
  }
}

function contextOf(toolName: string, input: Record<string, unknown>, host: ToolHookHost) {
  const { sessionId, workspace, sourceManager, automations } = host;
  const root = workspace.rootPath;
  const permissionMode = getPermissionMode(sessionId);
  host.debug(`PreToolUse hook: ${toolName} (sessionId=${sessionId}, permissionMode=${permissionMode})`);
  return {
    toolName,
    input,
    sessionId,
    permissionMode,
    workspaceRootPath: root,
    workspaceId: extractWorkspaceSlug(root, workspace.id),
    plansFolderPath: getSessionPlansPath(root, sessionId),
    dataFolderPath: getSessionDataPath(root, sessionId),
    workingDirectory: host.workingDirectory,
    activeSourceSlugs: [...sourceManager.getActiveSlugs()],
    allSourceSlugs: sourceManager.getAllSources().map((source) => source.config.slug),
    hasSourceActivation: host.onSourceActivationRequest !== undefined,
    permissionManager: host.permissionManager,
    prerequisiteManager: host.prerequisiteManager,
    automationDeny: (tool_name: string, tool_input: Record<string, unknown>) =>
      automations?.evaluateToolDeny('PreToolUse', { hook_event_name: 'PreToolUse', tool_name, tool_input }),
    ...(getRtkEnabled() ? { rtkContext: { enabled: true, path: getRtkPath(), exclude: [] } } : {}),
    onDebug: (message: string) => host.debug(message),
  };
}

/** The session engine finds the marker in the log and tells of the blocked tool. */
function reportBlock(toolName: string, reason: string, { sessionId, debug: log }: ToolHookHost): void {
  const mode = getPermissionModeDiagnostics(sessionId);
  const report = {
    sessionId,
    toolName,
    effectiveMode: mode.permissionMode,
    modeVersion: mode.modeVersion,
    changedBy: mode.lastChangedBy,
    changedAt: mode.lastChangedAt,
    reason,
  };
  log(`__PERMISSION_BLOCK__${JSON.stringify(report)}`);
}

/** Its tools join only the next turn, so the call is refused in any case. */
async function activateSource({ sourceSlug: slug, sourceExists }: SourceNeeded, host: ToolHookHost): Promise<string> {
  if (!sourceExists) {
    return `Source "${slug}" could not be connected. It may need re-authentication, or the server may be unreachable. Check the source in the sidebar for details.`;
  }
  if (!host.onSourceActivationRequest) {
    return `Source "${slug}" is available but not enabled for this session. Please enable it in the sources panel.`;
  }
  host.debug(`Source "${slug}" not active, attempting auto-enable...`);
  try {
    if (!(await host.onSourceActivationRequest(slug))) {
      return `Source "${slug}" could not be activated. It may require authentication. Please check the source status and authenticate if needed.`;
    }
  } catch (error) {
    return `Failed to activate source "${slug}": ${error instanceof Error ? error.message : 'Unknown error'}`;
  }
  host.debug(`Source "${slug}" auto-enabled successfully, tools available next turn`);
  return `STOP. Source "${slug}" has been activated successfully. The tools will be available on the next turn. Do NOT try other tool names or approaches. Respond to the user now: tell them the source is now active and ask them to send their request again.`;
}

async function askUser(
  toolName: string,
  toolUseId: string,
  prompt: Prompt,
  { permissions }: ToolHookHost,
  signal?: AbortSignal,
): Promise<ToolHookResult> {
  const { type: _type, promptType, modifiedInput, ...shown } = prompt;
  debug(`[PreToolUse] Requesting permission for ${toolName}: ${prompt.command}`);
  const allowed = await permissions.ask(
    { requestId: `perm-${toolUseId}`, toolUseId, toolName, type: promptType, ...shown },
    signal,
  );
  if (allowed === undefined) return block('No permission handler available');
  if (!allowed) return block('User denied permission');
  return modifiedInput ? changed(modifiedInput) : GO_ON;
}
