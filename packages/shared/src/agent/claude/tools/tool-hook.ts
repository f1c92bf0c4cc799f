import { existsSync } from 'node:fs';
import { realpathIfExists } from '@velto/session-tools-core/runtime/path-security';
import { say } from '../../../i18n/say.ts';
import { getSessionPath } from '../../../sessions/paths.ts';
import { debug } from '../../../utils/debug.ts';
import { blockWithReason, runPreToolUseChecks, type PreToolUseCheckResult } from '../../pre-tool-use.ts';
import { checkImageRead } from './image-read.ts';
import type { PreToolUseInput, ToolHookResult } from '../sdk-types.ts';
import { contextOf, reportBlock, type ToolHookHost } from '../../tool-gate/check-context.ts';
import { findReadableCopy } from '../../tool-gate/readable-copy.ts';
import { messageOf } from '../../../utils/message-of.ts';

/** What its Read tool shows to the model as it is, and its Edit tool can change. */
const READS_ITSELF = ['.pdf', 'utf-16le'];

type Prompt = Extract<PreToolUseCheckResult, { type: 'prompt' }>;
type SourceNeeded = Extract<PreToolUseCheckResult, { type: 'source_activation_needed' }>;

const GO_ON: ToolHookResult = { continue: true };

const changed = (updatedInput: Record<string, unknown>): ToolHookResult => ({
  continue: true,
  hookSpecificOutput: { hookEventName: 'PreToolUse', updatedInput },
});

const block = (reason: string): ToolHookResult => ({ continue: false, decision: 'block', reason });

const inputOf = ({ tool_input }: PreToolUseInput) => (tool_input ?? {}) as Record<string, unknown>;

/** Decides about one tool call of the model; it may wait for the user. */
export async function decideToolCall(
  call: PreToolUseInput,
  host: ToolHookHost,
  signal?: AbortSignal,
): Promise<ToolHookResult> {
  const result = await checkCall(call, host, signal);
  if (call.tool_name !== 'Read' || !result.continue) return result;
  // Only now: a look at the file may be what the user was asked about.
  const input = result.hookSpecificOutput?.updatedInput ?? inputOf(call);
  const verdict =
    (await checkImageRead(input.file_path, host)) ??
    (await findReadableCopy(input.file_path, READS_ITSELF, host.onFileRead));
  if (!verdict) return result;
  return 'refuse' in verdict ? blockWithReason(verdict.refuse) : changed({ ...input, file_path: verdict.redirectTo });
}

async function checkCall(call: PreToolUseInput, host: ToolHookHost, signal?: AbortSignal): Promise<ToolHookResult> {
  const { tool_name: toolName, tool_use_id: toolUseId } = call;
  // A call that can't be told from others can't be checked either.
  if (!toolName || !toolUseId) return blockWithReason('The call names no tool or has no id.');
  const input = inputOf(call);
  if (toolName === 'Read') host.prerequisiteManager.trackReadTool(input);
  const missing = findMissingFolder(call, host);
  if (missing) return blockWithReason(say('engine.folder.notFound', { path: missing }).words);
  const result = runPreToolUseChecks({ ...contextOf(toolName, toolUseId, input, host), shellFolder: call.cwd });
  switch (result.type) {
    case 'modify':
      return changed(result.input);
    case 'block':
      reportBlock(toolName, result.reason, host);
      return { ...blockWithReason(result.reason), setback: result.source === 'mode' ? 'blocked' : 'refused' };
    case 'source_activation_needed':
      return block(await activateSource(result, host));
    case 'prompt':
      return askUser(call, result, host, signal);
    default:
      return GO_ON;
  }
}

/** The tools of a source join only the next turn, so the call is refused in any case. */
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
    return `Failed to activate source "${slug}": ${messageOf(error)}`;
  }
  host.debug(`Source "${slug}" auto-enabled successfully, tools available next turn`);
  return `STOP. Source "${slug}" has been activated successfully. The tools will be available on the next turn. Do NOT try other tool names or approaches. Respond to the user now: tell them the source is now active and ask them to send their request again.`;
}

/** A `cd` needs no question, and the shell stays there: what "rm -r build" removes then, nobody could tell. */
function folderElsewhere({ tool_name, cwd }: PreToolUseInput, { session }: ToolHookHost): string | undefined {
  const usual = session?.workingDirectory ?? session?.sdkCwd;
  if (tool_name !== 'Bash' || !cwd || !usual) return undefined;
  return realpathIfExists(cwd) === realpathIfExists(usual) ? undefined : cwd;
}

/**
 * When the chosen folder has gone, Claude's program starts in the chat's own. A clean-up that is meant for the chosen
 * one would take the chat's files there.
 */
function findMissingFolder({ tool_name, cwd }: PreToolUseInput, host: ToolHookHost): string | undefined {
  const chosen = host.session?.workingDirectory;
  if (tool_name !== 'Bash' || !cwd || !chosen || existsSync(chosen)) return undefined;
  const own = getSessionPath(host.workspace.rootPath, host.sessionId);
  return realpathIfExists(cwd) === realpathIfExists(own) ? chosen : undefined;
}

async function askUser(
  call: PreToolUseInput,
  prompt: Prompt,
  host: ToolHookHost,
  signal?: AbortSignal,
): Promise<ToolHookResult> {
  const { tool_name: toolName, tool_use_id: toolUseId } = call;
  const { type: _type, promptType, modifiedInput, ...shown } = prompt;
  debug(`[PreToolUse] Requesting permission for ${toolName}: ${prompt.command}`);
  const question = { toolUseId, toolName, type: promptType, folder: folderElsewhere(call, host), ...shown };
  void host.emitAutomationEvent('PermissionRequest', { tool_name: toolName, tool_input: inputOf(call) });
  const allowed = await host.permissions.ask(question, signal);
  if (allowed === undefined) return block('No permission handler available');
  if (!allowed) return { ...block('User denied permission'), setback: 'denied' };
  return modifiedInput ? changed(modifiedInput) : GO_ON;
}
