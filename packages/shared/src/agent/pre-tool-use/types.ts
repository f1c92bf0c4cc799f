import type { PermissionMode } from '../../permissions/mode-types.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import type { AskModePrompt } from '../../permissions/permission-request.ts';

interface AutomationDenialResult {
  reason: string;
  matcherId?: string;
  automationName?: string;
}

/** What the pipeline asks of the agent's record of skills and guides that must be read first. */
interface PrerequisiteChecks {
  trackBashSkillRead(input: Record<string, unknown>): boolean;
  checkPrerequisites(toolName: string): { allowed: boolean; blockReason?: string };
}

/** One tool call and everything that decides about it; built fresh for each call. */
export interface PreToolUseContext {
  toolName: string;
  /** As the model sent it; never changed in place. */
  input: Record<string, unknown>;
  sessionId: string;
  /** The mode that the caller believes in; the mode manager's own decides. */
  permissionMode: PermissionMode;
  workspaceRootPath: string;
  /** The prefix of workspace skills, from the plugin manifest. */
  workspaceId: string;
  plansFolderPath?: string;
  dataFolderPath?: string;
  workingDirectory?: string;
  /**
   * Where a command starts: in the chat's own folder if none was chosen, or where an earlier one has left the shell.
   */
  shellFolder?: string | undefined;
  activeSourceSlugs: string[];
  allSourceSlugs: string[];
  hasSourceActivation: boolean;
  /** The tool's server says that it may change something. */
  mayToolWrite?: boolean | undefined;
  permissionManager: PermissionManager;
  prerequisiteManager?: PrerequisiteChecks;
  automationDeny?: (toolName: string, input: Record<string, unknown>) => AutomationDenialResult | undefined | null;
  rtkContext?: { enabled: boolean; path?: string; exclude: string[] };
  /** The line runs because of an earlier "always allow". */
  onApproved?: (line: string) => void;
  onDebug?: (message: string) => void;
}

export type PreToolUseCheckResult =
  | { type: 'allow' }
  | { type: 'modify'; input: Record<string, unknown> }
  /** The reason is a whole text for the model. */
  | { type: 'block'; reason: string; source?: 'mode' | 'prerequisite' | 'automation' }
  | { type: 'source_activation_needed'; sourceSlug: string; sourceExists: boolean }
  | { type: 'call_llm_intercept'; input: Record<string, unknown> }
  | { type: 'spawn_session_intercept'; input: Record<string, unknown> }
  | ({ type: 'prompt'; modifiedInput?: Record<string, unknown> } & AskModePrompt);
