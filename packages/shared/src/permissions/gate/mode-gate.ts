/*
 * Decides whether a tool call may run in a permission mode, and words the refusal if it may not.
 * Control enters at `shouldAllowToolInMode`; Ask and Allow All are done there after one check for
 * secrets, while Explore goes on to `gateExplore`. That sends Bash lines to `gateBash`, written
 * files to `gateFileWrite` and the rest to `gateOther`, which hands API tools to `gateApi`. A yes
 * from Explore is then checked for secrets and unseen code and may still become a no, but a no
 * stays a no. The rules come from `configFor`, either the merged ones of the workspace or the
 * built-in ones.
 */
import { homedir } from 'node:os';
import { GUARDED_REFUSAL } from '@velto/session-tools-core/runtime/guarded-files';
import { getSessionSafeAllowedToolNames } from '@velto/session-tools-core/tool-defs';
import { FEATURE_FLAGS } from '../../feature-flags.ts';
import { debug } from '../../utils/debug.ts';
import {
  folderMessage,
  gateBash,
  type GateResult,
  refuseGitWrite,
  refuseInWorkTree,
  type SessionFolders,
} from './mode-gate-bash.ts';
import { apiCallOf, isApiCallAllowedWithConfig, isApiTool, isReadOnlyMcpToolWithConfig } from './mode-gate-sources.ts';
import { isGitPath, isPathWithinDirectory, matchesAllowedWritePath } from './mode-paths.ts';
import { namesSecretsPlainly, mayReadSecrets } from './secret-places.ts';
import { FILE_WRITE_TOOLS, isHarmlessOwnTool } from './tool-kinds.ts';
import { findUnseenCode, UNSEEN_REFUSAL } from './unseen-code.ts';
import type { Folders } from '../approvals/told-things.ts';
import type { PermissionMode } from '../mode-types.ts';
import {
  permissionsConfigCache,
  type MergedPermissionsConfig,
  type PermissionsContext,
} from '../rules/permissions-config.ts';
import { SAFE_MODE_CONFIG } from '../rules/permissions-merge.ts';

export { FILE_WRITE_TOOLS } from './tool-kinds.ts';

/**
 * Passed on whole to `gateBash` and `gateFileWrite`, which take the session's folders from it. A
 * missing `workingDirectory` is replaced by the home folder for the search for unseen code.
 */
interface GateOptions extends SessionFolders, Partial<Folders> {
  /** By its server's own mark. */
  mayToolWrite?: boolean | undefined;
  /** Without it only the built-in rules count. */
  permissionsContext?: PermissionsContext;
}

type ToolInput = Record<string, unknown>;

/**
 * One object is handed out for many answers, so no caller may write to it.
 */
const ALLOWED: GateResult = { allowed: true };
const refuse = (reason: string): GateResult => ({ allowed: false, reason });
/**
 * An empty string counts as missing, so that `??` in `writtenPath` moves on to the other key.
 */
const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** Whether a call may run in a mode; never asks anybody. Only Explore holds back more than the user's keys. */
export function shouldAllowToolInMode(
  toolName: string,
  toolInput: ToolInput,
  mode: PermissionMode,
  options: GateOptions = {},
): GateResult {
  // A missing command becomes the text "undefined" here, which serves the checks for secrets only.
  // `gateBash` gets the raw value and can tell that it is missing.
  const line = toolName === 'Bash' ? String(toolInput.command) : undefined;
  // Stands before the look at the mode, so it holds in Ask and Allow All as well.
  if (line !== undefined && namesSecretsPlainly(line, options)) return refuse(GUARDED_REFUSAL);
  // For Ask this says only that the mode doesn't forbid the call; whether to ask the user is left
  // to the caller.
  if (mode === 'allow-all' || mode === 'ask') return ALLOWED;
  const result = gateExplore(toolName, toolInput, options);
  if (!result.allowed) return result;
  // Comes after the gate, so a line that Explore refuses anyway keeps the reason that fits it
  // better.
  if (line !== undefined && mayReadSecrets(line, options)) return refuse(GUARDED_REFUSAL);
  const { permissionsContext, workingDirectory = homedir(), shellFolder } = options;
  const root = permissionsContext?.workspaceRootPath;
  const folders = { workingDirectory, shellFolder };
  // Without a workspace root there is nothing to search from, and the gate's answer stands.
  const unseen = root && findUnseenCode(toolName, toolInput, root, folders, configFor(permissionsContext));
  // Returns `result` and not `ALLOWED`, so whatever else the gate put into its answer reaches the
  // caller.
  return unseen ? refuse(UNSEEN_REFUSAL) : result;
}

function gateExplore(toolName: string, toolInput: ToolInput, options: GateOptions): GateResult {
  // Both forms of a session tool's name are looked up in these rules: blocking `browser_tool` also
  // blocks `mcp__session__browser_tool`.
  const config = configFor(options.permissionsContext);
  // Users know the session's tools without their prefix.
  const isBlocked = [toolName, toolName.replace(/^mcp__session__/, '')].some((name) => config.blockedTools.has(name));
  // A file of the user's may block a tool that is otherwise always allowed.
  if (isHarmlessOwnTool(toolName, toolInput) && !isBlocked) return ALLOWED;
  // A blocked Bash skips this, has no written path either, and so ends at the general refusal
  // below.
  if (toolName === 'Bash' && !isBlocked) return gateBash(toolInput.command, config, options);
  const path = FILE_WRITE_TOOLS.has(toolName) ? writtenPath(toolName, toolInput) : undefined;
  // `gateFileWrite` answers before the block counts, so a blocked Write may still write into the
  // plans folder. Only when it returns undefined, or the call names no path, does `isBlocked` or
  // `gateOther` decide.
  return (
    (path && gateFileWrite(toolName, path, config, options)) ||
    (isBlocked ? refuse(getBlockReasonWithConfig(toolName, config)) : gateOther(toolName, toolInput, config, options))
  );
}

function configFor(context: PermissionsContext | undefined): MergedPermissionsConfig {
  return context ? permissionsConfigCache.getMergedConfig(context) : SAFE_MODE_CONFIG;
}

/** A notebook is written where `notebook_path` says, whatever else the call holds. */
export function writtenPath(toolName: string, input: ToolInput): string | undefined {
  const [file, notebook] = [text(input.file_path), text(input.notebook_path)];
  // Each side falls back to the other key, so a call that holds only the unexpected one is still
  // judged by its path.
  return toolName === 'NotebookEdit' ? (notebook ?? file) : (file ?? notebook);
}

/**
 * Returns undefined when the session has no folders of its own and no rule fits, which leaves the
 * answer to `gateExplore`.
 */
function gateFileWrite(
  toolName: string,
  path: string,
  config: MergedPermissionsConfig,
  folders: SessionFolders,
): GateResult | undefined {
  // Both refusals about repositories come before any folder is allowed. Otherwise a `.git/config`
  // inside the plans folder, or below an allowed pattern, would pass.
  if (isGitPath(path)) return refuseGitWrite(path, config);
  const refusal = refuseInWorkTree([path], folders);
  if (refusal) return refusal;
  const { plansFolderPath: plans, dataFolderPath: data } = folders;
  if (plans) debug(`[Mode] Checking plans folder exception: path="${path}", plansDir="${plans}"`);
  const allow = (how: string) => {
    debug(`[Mode] Allowing ${toolName} ${how}`);
    return ALLOWED;
  };
  // Any one of the three places is enough; their order changes only what the log says.
  if (plans && isPathWithinDirectory(path, plans)) return allow('to plans folder');
  if (data && isPathWithinDirectory(path, data)) return allow('to data folder');
  if (matchesAllowedWritePath(path, config.allowedWritePaths ?? [])) return allow('via allowedWritePaths');
  // Without folders there are none to name in the message below, so the general refusal is used.
  if (!plans && !data) return undefined;
  debug(`[Mode] ${toolName} target "${path}" not in allowed folders or allowedWritePaths`);
  return refuse(
    folderMessage(`${toolName} blocked (Explore mode) - target not in allowed folders:`, path, config, folders),
  );
}

function gateOther(
  toolName: string,
  input: ToolInput,
  config: MergedPermissionsConfig,
  { mayToolWrite }: GateOptions,
): GateResult {
  const { displayName, shortcutHint } = config;
  // Passes whatever the tool is called. A workspace can still block it, as `gateExplore` looks at
  // `blockedTools` first.
  if (toolName.startsWith('mcp__velto-agents-docs__')) return ALLOWED;
  // These names begin with `mcp__` too, so they must be settled here, before the test for reading
  // MCP tools could judge them by their words.
  if (toolName.startsWith('mcp__session__')) {
    const output = text(input.outputFile);
    // Checked before the list of safe names, as being on that list says nothing about where the
    // output goes.
    if (output && isGitPath(output)) return refuseGitWrite(output, config);
    const safeNames = getSessionSafeAllowedToolNames({
      prefix: 'mcp__session__',
      includeDeveloperFeedback: FEATURE_FLAGS.developerFeedback,
    });
    return safeNames.has(toolName)
      ? ALLOWED
      : refuse(
          `Session configuration changes are blocked in ${displayName}. Switch to Ask or Allow All mode (${shortcutHint}) to create, update, or delete sources and agents.`,
        );
  }
  // Stands before the MCP test because `mcp__acme__api_acme` is both. An API tool is judged by
  // method and path, which its name doesn't tell.
  if (isApiTool(toolName)) return gateApi(toolName, input, config);
  if (toolName.startsWith('mcp__') && isReadOnlyMcpToolWithConfig(toolName, config, mayToolWrite)) return ALLOWED;
  // What isn't known to read may write.
  return refuse(getBlockReasonWithConfig(input.isolation ? `${toolName} with isolation` : toolName, config));
}

function gateApi(toolName: string, input: ToolInput, config: MergedPermissionsConfig): GateResult {
  const { method, path, address } = apiCallOf(input);
  if (isApiCallAllowedWithConfig(method, path, config, toolName, address)) return ALLOWED;
  // The method is shown as the call gave it, and a missing address leaves a gap: `{ method:
  // 'delete' }` gives "API delete  is blocked", with two spaces.
  return refuse(
    `API ${method} ${address} is blocked in ${config.displayName}. Switch to Ask or Allow All mode (${config.shortcutHint}) to make changes.`,
  );
}

export function isApiEndpointAllowed(method: string, path: string | undefined, context?: PermissionsContext): boolean {
  // No tool name is passed, so the answer can't depend on which source is called. It also takes no
  // mode and judges by Explore's rules.
  return isApiCallAllowedWithConfig(method, path, configFor(context));
}

export function getBlockReasonWithConfig(
  toolName: string,
  { displayName, shortcutHint }: MergedPermissionsConfig,
): string {
  // The first half brings its own verb, so that singular and plural both fit: `WebFetch` gives
  // "WebFetch is blocked in Explore. Switch to … to use this tool."
  const [what, purpose] = blockedAs(toolName);
  return `${what} blocked in ${displayName}. Switch to Ask or Allow All mode (${shortcutHint}) to ${purpose}.`;
}

function blockedAs(toolName: string): [what: string, purpose: string] {
  if (toolName === 'Bash') return ['Bash commands are', 'run commands'];
  if (['Write', 'Edit', 'MultiEdit'].includes(toolName)) return ['File modifications are', 'make changes'];
  if (toolName.startsWith('mcp__')) return ['MCP write operations are', 'make changes'];
  if (toolName.startsWith('api_')) return ['API mutations are', 'make changes'];
  // Also reached by `NotebookEdit`, and by names that `gateOther` has extended, as in "Task with
  // isolation is blocked".
  return [`${toolName} is`, 'use this tool'];
}
