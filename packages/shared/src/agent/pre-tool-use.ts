import { FEATURE_FLAGS } from '../feature-flags.ts';
import { BUILT_IN_MCP_SERVERS } from '../sources/built-in-servers.ts';
import { FOREIGN_SHARE_REFUSAL, namesForeignShare } from '../permissions/gate/foreign-shares.ts';
import { shouldAllowToolInMode } from '../permissions/gate/mode-gate.ts';
import { confineReading, hideSecrets } from '../permissions/gate/read-only-shell.ts';
import { findSecretReaders } from '../permissions/gate/secret-places.ts';
import { getPermissionModeDiagnostics } from '../permissions/mode-manager.ts';
import { PERMISSION_MODE_CONFIG, type PermissionMode } from '../permissions/mode-types.ts';
import { wrapForMacAdminPrompt } from '../permissions/approvals/permission-admin.ts';
import { permissionsConfigCache, type PermissionsContext } from '../permissions/rules/permissions-config.ts';
import { onlyShipped } from '../permissions/rules/permissions-defaults.ts';
import { messageOf } from '../utils/message-of.ts';
import { refuseToCleanAwayChats } from './pre-tool-use/clean-up.ts';
import { getConfigCliRedirect, getConfigDomainBashRedirect, validateConfigWrite } from './pre-tool-use/config.ts';
import { expandToolPaths, qualifySkillName, stripToolMetadata, type InputChange } from './pre-tool-use/input.ts';
import { shouldPromptInAskMode } from './pre-tool-use/prompt.ts';
import type { AskModePrompt } from '../permissions/permission-request.ts';
import type { PreToolUseCheckResult, PreToolUseContext } from './pre-tool-use/types.ts';
import { rewriteBashWithRtk } from './pre-tool-use/rtk.ts';

export { FILE_WRITE_TOOLS } from '../permissions/gate/mode-gate.ts';
export { classifyAdminApproval } from '../permissions/approvals/permission-admin.ts';
export { resolveSkillPlugin, stripToolMetadata, stripToolMetadata as stripMcpMetadata } from './pre-tool-use/input.ts';
export { shouldPromptInAskMode } from './pre-tool-use/prompt.ts';
export type * from './pre-tool-use/types.ts';

/** The agent's own tools, by the names that these checks know. */
export const BUILT_IN_TOOLS: ReadonlySet<string> = new Set(
  [
    'Bash Read Write Edit Glob Grep WebFetch WebSearch Task TaskOutput TodoWrite MultiEdit NotebookEdit KillShell',
    'SubmitPlan Skill SlashCommand TaskStop',
  ]
    .join(' ')
    .split(' '),
);

/**
 * Decides about one tool call before it runs. It asks nobody, and a check that fails refuses the call, whatever the
 * caller would make of an error.
 */
export function runPreToolUseChecks(context: PreToolUseContext): PreToolUseCheckResult {
  try {
    return decide(context);
  } catch (error) {
    const message = messageOf(error);
    context.onDebug?.(`Check of ${context.toolName} failed, blocking: ${message}`);
    return { type: 'block', reason: `The permission check failed, so the call was refused: ${message}` };
  }
}

/** The permission steps see the input as the model sent it; what they let pass may run changed. */
function decide(context: PreToolUseContext): PreToolUseCheckResult {
  const { toolName, input, workspaceRootPath, activeSourceSlugs } = context;
  const permissionsContext: PermissionsContext = { workspaceRootPath, activeSourceSlugs };
  const mode = effectiveMode(context);
  const refusal = checkMode(context, mode, permissionsContext) ?? checkSource(context) ?? checkPrerequisites(context);
  if (refusal) return refusal;
  const prepared = prepareInput(context);
  if ('type' in prepared) return prepared;
  const denial = checkAutomations(context);
  if (denial) return denial;
  const prompt =
    mode === 'ask' &&
    shouldPromptInAskMode(
      toolName,
      input,
      context.permissionManager,
      permissionsContext,
      context.plansFolderPath,
      context.onDebug,
      context,
    );
  if (prompt) return { type: 'prompt', ...prompt, ...approvedInput(prompt, prepared) };
  if (toolName === 'mcp__session__call_llm') return { type: 'call_llm_intercept', input };
  if (toolName === 'mcp__session__spawn_session') return { type: 'spawn_session_intercept', input };
  const confined = toolName === 'Bash' && confine(context, mode, permissionsContext);
  // Not as rtk would rewrite it: that is a program of its own, which starts the others.
  if (confined && confined !== input.command) {
    // Without a description the user would be told of a background command in these words.
    return { type: 'modify', input: { description: input.command, ...prepared.input, command: confined } };
  }
  return prepared.modified ? { type: 'modify', input: prepared.input } : { type: 'allow' };
}

function confine(call: PreToolUseContext, mode: PermissionMode, context: PermissionsContext): string {
  const line = String(call.input.command);
  const shipped = onlyShipped(permissionsConfigCache.getMergedConfig(context).readOnlyBashPatterns);
  if (mode === 'allow-all') return hideSecrets(line, findSecretReaders(line, call), shipped);
  return confineReading(line, shipped, { hasAskedAboutOpen: mode === 'ask' });
}

function effectiveMode({ sessionId, permissionMode: incoming, onDebug }: PreToolUseContext): PermissionMode {
  const { permissionMode, modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(sessionId);
  if (incoming !== permissionMode) {
    onDebug?.(
      `[ModeSync] sessionId=${sessionId} incomingMode=${incoming} effectiveMode=${permissionMode} modeVersion=${modeVersion} changedBy=${lastChangedBy} changedAt=${lastChangedAt}`,
    );
  }
  return permissionMode;
}

type Refusal = PreToolUseCheckResult | undefined;

/** A newcomer has chosen no mode yet, and knows only what the buttons say. */
const WAY_OUT =
  'Where the task needs this, tell the user that they switch the mode at the button below the message field, to "Ask to Edit" or "Execute".';

function checkMode(context: PreToolUseContext, mode: PermissionMode, permissionsContext: PermissionsContext): Refusal {
  const { toolName, input, sessionId, onDebug } = context;
  const folders = [context.workingDirectory, context.shellFolder, context.workspaceRootPath];
  const isForeign = namesForeignShare(toolName, input, folders);
  if (isForeign && mode !== 'safe') return undefined;
  const gate = isForeign
    ? { allowed: false as const, reason: FOREIGN_SHARE_REFUSAL }
    : shouldAllowToolInMode(toolName, input, mode, { ...context, permissionsContext });
  if (gate.allowed) return undefined;
  const reason = withPermissionModeContext(
    mode === 'safe' ? `${gate.reason}\n\n${WAY_OUT}` : gate.reason,
    sessionId,
    mode,
  );
  onDebug?.(`Permission mode ${mode}: blocking ${toolName} — ${reason}`);
  return { type: 'block', reason, source: 'mode' };
}

function checkSource({ toolName, ...context }: PreToolUseContext): Refusal {
  const [prefix, slug, ...rest] = toolName.split('__');
  if (prefix !== 'mcp' || !slug || rest.length === 0 || BUILT_IN_MCP_SERVERS.has(slug)) return undefined;
  if (context.activeSourceSlugs.includes(slug)) return undefined;
  const sourceExists = context.allSourceSlugs.includes(slug);
  context.onDebug?.(
    `Source "${slug}" not active (exists=${sourceExists}, hasActivation=${context.hasSourceActivation})`,
  );
  return { type: 'source_activation_needed', sourceSlug: slug, sourceExists };
}

function checkPrerequisites({ toolName, input, prerequisiteManager: manager }: PreToolUseContext): Refusal {
  if (!manager || (toolName === 'Bash' && manager.trackBashSkillRead(input))) return undefined;
  const { allowed, blockReason = '' } = manager.checkPrerequisites(toolName);
  return allowed ? undefined : { type: 'block', reason: blockReason, source: 'prerequisite' };
}

/** What the call finally runs with, or why it must not. */
function prepareInput(context: PreToolUseContext): InputChange | { type: 'block'; reason: string } {
  const { toolName, workspaceRootPath: root, workingDirectory, workspaceId, rtkContext, onDebug } = context;
  const { veltoAgentsCli } = FEATURE_FLAGS;
  const expanded = expandToolPaths(toolName, context.input, onDebug);
  const bashRedirect =
    veltoAgentsCli && toolName === 'Bash' && getConfigDomainBashRedirect(expanded.input, root, workingDirectory);
  if (bashRedirect) return { type: 'block', reason: bashRedirect.message };
  const folder = context.shellFolder ?? workingDirectory;
  const loss = toolName === 'Bash' && refuseToCleanAwayChats(expanded.input.command, root, folder);
  if (loss) return { type: 'block', reason: loss };
  const write = validateConfigWrite(toolName, expanded.input, root, onDebug);
  if (!write.valid) return { type: 'block', reason: write.error };
  const fileRedirect = veltoAgentsCli && getConfigCliRedirect(toolName, expanded.input, root, workingDirectory);
  if (fileRedirect) return { type: 'block', reason: fileRedirect.message };
  const changes: ((input: Record<string, unknown>) => InputChange)[] = [
    (input) =>
      toolName === 'Skill'
        ? qualifySkillName(input, workspaceId, root, workingDirectory, onDebug)
        : { modified: false, input },
    (input) => stripToolMetadata(toolName, input, onDebug),
    (input) =>
      rewriteBashWithRtk(
        toolName,
        input,
        rtkContext?.enabled ? rtkContext.path : undefined,
        rtkContext?.exclude ?? [],
        onDebug,
      ),
  ];
  return changes.reduce((current, change) => {
    const next = change(current.input);
    return { modified: current.modified || next.modified, input: next.input };
  }, expanded);
}

function checkAutomations({ toolName, input, automationDeny, onDebug }: PreToolUseContext): Refusal {
  const denial = automationDeny?.(toolName, input);
  if (!denial) return undefined;
  onDebug?.(`Automation "${denial.automationName ?? denial.matcherId ?? 'unnamed'}" denied ${toolName}`);
  return { type: 'block', reason: denial.reason, source: 'automation' };
}

function approvedInput(
  prompt: AskModePrompt,
  { modified, input }: InputChange,
): { modifiedInput?: InputChange['input'] } {
  if (prompt.promptType === 'admin_approval' && prompt.requiresSystemPrompt && typeof input.command === 'string') {
    return { modifiedInput: { ...input, command: wrapForMacAdminPrompt(prompt.command) } };
  }
  return modified ? { modifiedInput: input } : {};
}

/** The model must see which mode refused it, and since when. */
export function withPermissionModeContext(reason: string, sessionId: string, mode?: PermissionMode): string {
  if (reason.includes('Effective mode:')) return reason;
  const { permissionMode, lastChangedBy, lastChangedAt, modeVersion } = getPermissionModeDiagnostics(sessionId);
  return [
    reason,
    '',
    `Effective mode: ${PERMISSION_MODE_CONFIG[mode ?? permissionMode].displayName}`,
    `Last mode change: ${lastChangedBy} at ${lastChangedAt} (modeVersion=${modeVersion})`,
  ].join('\n');
}

/** The answer to a hook for every block; backends translate it for their SDK. */
export const blockWithReason = (reason: string) => ({
  continue: false as const,
  decision: 'block' as const,
  reason: `[ERROR] ${reason}`,
});
