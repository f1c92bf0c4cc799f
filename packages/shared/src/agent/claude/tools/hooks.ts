import { refusedWith } from '@velto/core/refusal';
import { isConfined } from '../../../permissions/gate/read-only-shell.ts';
import { isHandoffTool } from '../../../sessions/handoff-tools.ts';
import { debug } from '../../../utils/debug.ts';
import type { BackgroundEvent, SdkHookGroup } from '../../backend/types.ts';
import { parseWorkflowIdFromTranscriptPath } from '../../backend/tool-content.ts';
import { blockWithReason } from '../../pre-tool-use.ts';
import { handOutCopies, type RefusedReads } from './refused-reads.ts';
import {
  toSdkHookOutput,
  type HookCallback,
  type HookCallbackMatcher,
  type HookEvent,
  type PostToolBatchToolCall,
  type PreToolUseInput,
  type SdkHookMap,
  type SdkQueryOptions,
  type ToolHookResult,
} from '../sdk-types.ts';

/** A day. The SDK's own limit of ten minutes would refuse a call that the user answers after lunch. */
const PERMISSION_TIMEOUT_SECONDS = 86_400;

interface HookHost {
  decide(call: PreToolUseInput, signal: AbortSignal): Promise<ToolHookResult>;
  /** For a call that no hook has seen. */
  checkToolPermission(toolName: string, input: Record<string, unknown>, toolUseId: string): Promise<ToolPermission>;
  /** The user's message for the running turn, handed out once. */
  takeSteering(): string | undefined;
  /** What the model has to know beside the results of its calls. */
  noteOn(calls: PostToolBatchToolCall[]): string | undefined;
  refusedReads: RefusedReads;
  /** The agent has asked the user something, and their answer begins the next turn. */
  isHandedOff(): boolean;
  onBackgroundEvent(event: BackgroundEvent): void;
}

export interface ToolPermission {
  allowed: boolean;
  updatedInput: Record<string, unknown>;
}

/** Of a hook's text above 10,000 characters, ours around the message included, the model sees only the beginning. */
export const MAX_STEERING_LENGTH = 9_500;

const ASKED_FIRST =
  'This did not run: the turn ended with what you asked the user before it. Call it again after their answer, if it is still needed.';

const NOT_FOR_HELPERS =
  'Only the agent that has set you this task can ask the user. End your work here, and answer with what you need from them.';

/** The model reads the reason. An interruption would tell it instead that the user refused the call that asks them. */
const ENDED_BY_ASKING = { continue: false, stopReason: 'the user is to answer first' };

const steeringText = (message: string) =>
  `The user just sent a new message while you were working. Stop what you are currently doing and address their message instead:\n\n${message}`;

/** Whatever goes wrong in here refuses the call: a hook that throws would let the tool run. */
async function decideOrRefuse(host: HookHost, call: PreToolUseInput, signal: AbortSignal): Promise<ToolHookResult> {
  try {
    return await host.decide(call, signal);
  } catch (error) {
    debug('[PreToolUse] check failed, refusing the call:', error);
    return { continue: false, reason: `[ERROR] The permission check failed: ${String(error)}` };
  }
}

/** Before anybody is asked about the call. */
function comesAmiss(host: HookHost, { tool_name: name, agent_id: subAgent }: PreToolUseInput): string | undefined {
  // The one that waits for it would go on unseen, or be cut off together with all other sub-agents.
  if (subAgent) return isHandoffTool(name) ? NOT_FOR_HELPERS : undefined;
  return host.isHandedOff() ? ASKED_FIRST : undefined;
}

function preToolUse(host: HookHost, allowedCalls: Set<string>): HookCallback {
  return async (input, _toolUseId, { signal }) => {
    if (input.hook_event_name !== 'PreToolUse') return { continue: true };
    const reason = comesAmiss(host, input);
    const result = reason ? blockWithReason(reason) : await decideOrRefuse(host, input, signal);
    if (result.continue) allowedCalls.add(input.tool_use_id);
    return toSdkHookOutput(result);
  };
}

/**
 * Comes right before the model is asked again. Handed out with a call, the message would be lost when the call is cut
 * off, after hours perhaps.
 */
function postToolBatch(host: HookHost): HookCallback {
  return async (input, _toolUseId, { signal }) => {
    // A sub-agent would keep the message from the agent that the user talks to.
    if (input.hook_event_name !== 'PostToolBatch' || input.agent_id || signal.aborted) return { continue: true };
    if (host.isHandedOff()) return ENDED_BY_ASKING;
    const steering = host.takeSteering();
    const notes = [host.noteOn(input.tool_calls), steering && steeringText(steering)].filter(Boolean);
    if (notes.length === 0) return { continue: true };
    return { hookSpecificOutput: { hookEventName: 'PostToolBatch', additionalContext: notes.join('\n\n') } };
  };
}

/**
 * A skill's line runs as it stands or not at all, so nothing can confine it. Its place in the text shows the reason.
 */
function refuseConfined(result: ToolHookResult, line: string): ToolHookResult {
  if (!result.continue || !isConfined(result.hookSpecificOutput?.updatedInput?.command)) return result;
  // The SDK joins the lines of a reason.
  const text = line.includes('\n') ? JSON.stringify(line) : line;
  return { continue: false, reason: `Run this with the Bash tool, which can keep it from changing anything: ${text}` };
}

/** The shell lines in a skill's text run while it is loaded, whoever asked for it, and are no tool calls. */
function preSkillShellCommand(host: HookHost, allowedCalls: Set<string>): HookCallback {
  return async (input, _toolUseId, { signal }) => {
    if (input.hook_event_name !== 'PreSkillShellCommand') return { continue: true };
    const judged = await decideOrRefuse(host, { ...input, hook_event_name: 'PreToolUse' }, signal);
    const result = refuseConfined(judged, input.tool_input.command);
    if (result.continue) allowedCalls.add(input.tool_use_id);
    const decision = result.continue
      ? ({ permissionDecision: 'allow' } as const)
      : ({ permissionDecision: 'deny', permissionDecisionReason: result.reason } as const);
    return { hookSpecificOutput: { hookEventName: 'PreSkillShellCommand', ...decision } };
  };
}

function subagentStart(host: HookHost): HookCallback {
  return async (input) => {
    if (input.hook_event_name !== 'SubagentStart') return { continue: true };
    const { agent_id: agentId, agent_type: agentType } = input;
    debug(`[ClaudeAgent] SubagentStart: agent_id=${agentId}, type=${agentType}`);
    if (agentId) host.onBackgroundEvent({ type: 'subagent_started', agentId, ...(agentType ? { agentType } : {}) });
    return { continue: true };
  };
}

function subagentStop(host: HookHost): HookCallback {
  return async (input) => {
    if (input.hook_event_name !== 'SubagentStop') return { continue: true };
    const { agent_id: agentId, agent_type: agentType, agent_transcript_path: transcript } = input;
    debug(`[ClaudeAgent] SubagentStop: agent_id=${agentId}, type=${agentType}, transcript=${transcript || 'none'}`);
    if (agentId) host.onBackgroundEvent({ type: 'subagent_stopped', agentId });
    const workflowId = parseWorkflowIdFromTranscriptPath(transcript);
    if (workflowId) {
      const agent = { agentId: agentId ?? '', ...(agentType ? { agentType } : {}) };
      host.onBackgroundEvent({ type: 'workflow_agent_completed', workflowId, ...agent });
    }
    return { continue: true };
  };
}

/** What decides about the tools of one query. */
export function buildToolGate(
  host: HookHost,
  userHooks: Partial<Record<string, SdkHookGroup[]>>,
): Required<Pick<SdkQueryOptions, 'hooks' | 'canUseTool'>> {
  const allowedCalls = new Set<string>();
  return {
    hooks: mergeHooks(ownHooks(host, allowedCalls), userHooks),
    // The SDK asks once more about files that it holds for sensitive. The user has answered already.
    async canUseTool(toolName, input, { toolUseID }) {
      if (allowedCalls.has(toolUseID)) return { behavior: 'allow', updatedInput: input };
      const permission = toolName === 'Bash' && (await host.checkToolPermission(toolName, input, toolUseID));
      if (permission && permission.allowed) return { behavior: 'allow', updatedInput: permission.updatedInput };
      return { behavior: 'deny', message: refusedWith('User denied permission') };
    },
  };
}

function ownHooks(host: HookHost, allowedCalls: Set<string>): SdkHookMap {
  const deciding = { timeout: PERMISSION_TIMEOUT_SECONDS, onFailure: 'block' } as const;
  return {
    PreToolUse: [{ hooks: [preToolUse(host, allowedCalls)], ...deciding }],
    PreSkillShellCommand: [{ hooks: [preSkillShellCommand(host, allowedCalls)], ...deciding }],
    PostToolBatch: [
      { hooks: [postToolBatch(host)] },
      {
        hooks: [handOutCopies((call, signal) => decideOrRefuse(host, call, signal), host.refusedReads)],
        timeout: PERMISSION_TIMEOUT_SECONDS,
      },
    ],
    SubagentStart: [{ hooks: [subagentStart(host)] }],
    SubagentStop: [{ hooks: [subagentStop(host)] }],
  };
}

/** The agent's own come first; those of the user's automations only listen. */
function mergeHooks(own: SdkHookMap, userHooks: Partial<Record<string, SdkHookGroup[]>>): SdkHookMap {
  const merged: SdkHookMap = { ...own };
  for (const [event, groups] of Object.entries(userHooks)) {
    if (!groups) continue;
    const name = event as HookEvent;
    merged[name] = [...(own[name] ?? []), ...(groups as unknown as HookCallbackMatcher[])];
  }
  return merged;
}
