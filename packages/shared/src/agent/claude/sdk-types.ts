import type {
  HookCallbackMatcher,
  HookEvent,
  HookInput,
  SDKMessage,
  SDKUserMessage,
  SyncHookJSONOutput,
} from '@anthropic-ai/claude-agent-sdk';
import { refusedWith, type Setback } from '@velto/core/refusal';

export type {
  HookCallback,
  HookCallbackMatcher,
  HookEvent,
  Options as SdkQueryOptions,
  PostToolBatchToolCall,
  Query as SdkQuery,
  SDKAssistantMessage,
  SDKAssistantMessageError,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKResultMessage,
  SDKToolProgressMessage,
  SDKUserMessage,
  SlashCommand,
} from '@anthropic-ai/claude-agent-sdk';

export type SdkSystemMessage = Extract<SDKMessage, { type: 'system' }>;
export type SdkUserContent = Exclude<SDKUserMessage['message']['content'], string>;
export type SdkHookMap = Partial<Record<HookEvent, HookCallbackMatcher[]>>;
export type PreToolUseInput = Extract<HookInput, { hook_event_name: 'PreToolUse' }>;

/** How the permission pipeline answers a tool call. */
export interface ToolHookResult {
  continue: boolean;
  decision?: 'block';
  reason?: string;
  setback?: Setback;
  hookSpecificOutput?: {
    hookEventName: 'PreToolUse';
    updatedInput?: Record<string, unknown>;
    additionalContext?: string;
  };
}

/**
 * Says it in the SDK's words. Its own `continue: false` would end the whole turn without the model ever reading the
 * reason, and a bare `continue: true` would leave the decision to the SDK, which refuses on its own.
 */
export function toSdkHookOutput(result: ToolHookResult): SyncHookJSONOutput {
  const { updatedInput, additionalContext } = result.hookSpecificOutput ?? {};
  const isBlocked = !result.continue || result.decision === 'block';
  return {
    hookSpecificOutput: {
      hookEventName: 'PreToolUse',
      ...(isBlocked
        ? {
            permissionDecision: 'deny',
            // The SDK's own mark is missing where it has completed the call's path.
            permissionDecisionReason: refusedWith(result.reason ?? 'This call was blocked.'),
          }
        : { permissionDecision: 'allow', ...(updatedInput ? { updatedInput } : {}) }),
      ...(additionalContext ? { additionalContext } : {}),
    },
  };
}
