/*
 * Gathers what the decision about one tool call needs, and logs the call when it is blocked.
 * `contextOf` flattens a `ToolHookHost` into a plain object: mode, paths and source slugs are read
 * once when it is called, the managers are handed on by reference, and the callbacks reach back
 * into the host later. `reportBlock` does not use that object; it looks the mode up again by
 * session id.
 */
import { getRtkEnabled } from '../../config/settings.ts';
import { getSessionDataPath, getSessionPlansPath } from '../../sessions/paths.ts';
import { extractWorkspaceSlug } from '../../workspaces/plugin-manifest.ts';
import type { AgentAutomations, AgentSession, BackendConfig } from '../backend/types.ts';
import { getPermissionMode, getPermissionModeDiagnostics } from '../../permissions/mode-manager.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import type { PrerequisiteManager } from '../managers/prerequisite-manager.ts';
import { getRtkPath } from '../pre-tool-use/rtk.ts';
import type { SourceManager } from '../managers/source-manager.ts';
import type { ApprovedRuns } from './approved-runs.ts';
import type { PermissionBridge } from './permission-bridge.ts';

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
  approvedRuns?: ApprovedRuns;
  automations: AgentAutomations | undefined;
  onImageResize?: (filePath: string, maxSizeBytes: number) => Promise<string | null>;
  onFileRead?: BackendConfig['onFileRead'];
  /**
   * Only whether this is set goes into the context, as `hasSourceActivation`; the callback itself
   * stays on the host.
   */
  onSourceActivationRequest: ((sourceSlug: string) => Promise<boolean>) | undefined;
  emitAutomationEvent(event: string, input: Record<string, unknown>): Promise<void>;
  debug(message: string): void;
}

export function contextOf(toolName: string, toolUseId: string, input: Record<string, unknown>, host: ToolHookHost) {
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
    mayToolWrite: sourceManager.mayToolWrite(toolName),
    hasSourceActivation: host.onSourceActivationRequest !== undefined,
    permissionManager: host.permissionManager,
    prerequisiteManager: host.prerequisiteManager,
    // Gives undefined where the agent has no automations. Name and input are arguments, so a
    // caller can have another input judged than the one in this context.
    automationDeny: (tool_name: string, tool_input: Record<string, unknown>) =>
      automations?.evaluateToolDeny('PreToolUse', { hook_event_name: 'PreToolUse', tool_name, tool_input }),
    ...(getRtkEnabled() ? { rtkContext: { enabled: true, path: getRtkPath(), exclude: [] } } : {}),
    // Ties the approved line to `toolUseId`, which the context does not carry otherwise. Without
    // `approvedRuns` nothing is recorded.
    onApproved: (line: string) =>
      host.approvedRuns?.begin(toolUseId, line, { workspaceRootPath: root, workingDirectory: host.workingDirectory }),
    onDebug: (message: string) => host.debug(message),
  };
}

/** The session engine finds the marker in the log and tells of the blocked tool. */
export function reportBlock(toolName: string, reason: string, { sessionId, debug: log }: ToolHookHost): void {
  // Read at the time of the report, so it can differ from the mode in the context if the user
  // switched in between.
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
  // `debug` was taken off its host above and is called without it, so an implementation must not
  // rely on `this`.
  log(`__PERMISSION_BLOCK__${JSON.stringify(report)}`);
}
