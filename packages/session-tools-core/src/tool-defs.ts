import { z, type ZodObject } from 'zod';
import { handleGetFlowRun, handleListFlows, handleRunFlow } from './handlers/flows.ts';
import { handleBuildAirProcess, handleEditAirCanvas, handleReadAirCanvas } from './handlers/canvas.ts';
import { handleListMessagingChannels, handleUnbindMessagingChannel } from './handlers/messaging.ts';
import { handleAskUser, handleSubmitPlan } from './handlers/plans-and-questions.ts';
import { handleSendDeveloperFeedback, handleUpdatePreferences } from './handlers/preferences.ts';
import { handleRenderTemplate } from './handlers/render-template.ts';
import { handleScriptSandbox } from './handlers/script-sandbox.ts';
import * as self from './handlers/self-management.ts';
import * as signIn from './handlers/sources/sign-in.ts';
import { handleSourceTest } from './handlers/sources/source-test.ts';
import { handleTransformData } from './handlers/transform-data.ts';
import { handleConfigValidate, handleMermaidValidate, handleSkillValidate } from './handlers/validate.ts';
import { errorResponse, type ToolResult } from './response.ts';
import { TOOL_DESCRIPTIONS, type SessionToolName } from './tool-descriptions.ts';
import * as schemas from './tool-schemas.ts';
import type { SessionToolContext, ToolHandler } from './types.ts';

export { TOOL_DESCRIPTIONS, type SessionToolName } from './tool-descriptions.ts';

export interface SessionToolDef {
  name: SessionToolName;
  description: string;
  inputSchema: ZodObject;
  /** "backend": each agent backend brings the tool itself. */
  executionMode: 'registry' | 'backend';
  /** Whether it may run in Explore mode. */
  safeMode: 'allow' | 'block';
  /** Changes nothing. */
  readOnly?: boolean;
  /** Without one the tool is not offered. */
  handler?: ToolHandler;
}

type Traits = Pick<SessionToolDef, 'safeMode' | 'readOnly'>;
const allow: Traits = { safeMode: 'allow' };
const read: Traits = { safeMode: 'allow', readOnly: true };
const block: Traits = { safeMode: 'block' };

type HandlerOf<Schema extends ZodObject> = (context: SessionToolContext, args: z.output<Schema>) => Promise<ToolResult>;

/** Not every backend checks what its model sends, and a handler would read a wrong value as a missing one. */
function withCheckedArguments<Schema extends ZodObject>(
  name: SessionToolName,
  schema: Schema,
  handler: HandlerOf<Schema>,
): ToolHandler {
  return async (context, args) => {
    const checked = schema.safeParse(args);
    if (checked.success) return handler(context, checked.data);
    return errorResponse(`Invalid arguments for ${name}:\n${z.prettifyError(checked.error)}`);
  };
}

const tool = <Schema extends ZodObject>(
  name: SessionToolName,
  inputSchema: Schema,
  traits: Traits,
  handler?: HandlerOf<NoInfer<Schema>>,
): SessionToolDef => ({
  name,
  description: TOOL_DESCRIPTIONS[name],
  inputSchema,
  executionMode: 'registry',
  ...traits,
  ...(handler ? { handler: withCheckedArguments(name, inputSchema, handler) } : {}),
});
const backendTool = (name: SessionToolName, inputSchema: ZodObject, traits: Traits): SessionToolDef => ({
  ...tool(name, inputSchema, traits),
  executionMode: 'backend',
});

/** Every tool that sessions offer their agents, in the order in which the model sees them. */
export const SESSION_TOOL_DEFS: readonly SessionToolDef[] = [
  tool('SubmitPlan', schemas.SubmitPlanSchema, allow, handleSubmitPlan),
  tool('AskUser', schemas.AskUserSchema, allow, handleAskUser),
  tool('config_validate', schemas.ConfigValidateSchema, read, handleConfigValidate),
  tool('skill_validate', schemas.SkillValidateSchema, read, handleSkillValidate),
  tool('mermaid_validate', schemas.MermaidValidateSchema, read, handleMermaidValidate),
  tool('source_test', schemas.SourceTestSchema, allow, handleSourceTest),
  tool('source_oauth_trigger', schemas.SourceOAuthTriggerSchema, block, signIn.handleSourceOAuthTrigger),
  tool('source_google_oauth_trigger', schemas.SourceOAuthTriggerSchema, block, signIn.handleGoogleOAuthTrigger),
  tool('source_slack_oauth_trigger', schemas.SourceOAuthTriggerSchema, block, signIn.handleSlackOAuthTrigger),
  tool('source_microsoft_oauth_trigger', schemas.SourceOAuthTriggerSchema, block, signIn.handleMicrosoftOAuthTrigger),
  tool('source_credential_prompt', schemas.CredentialPromptSchema, block, signIn.handleCredentialPrompt),
  tool('update_user_preferences', schemas.UpdatePreferencesSchema, block, handleUpdatePreferences),
  tool('transform_data', schemas.TransformDataSchema, allow, handleTransformData),
  tool('script_sandbox', schemas.ScriptSandboxSchema, allow, handleScriptSandbox),
  tool('render_template', schemas.RenderTemplateSchema, allow, handleRenderTemplate),
  tool('send_developer_feedback', schemas.SendDeveloperFeedbackSchema, allow, handleSendDeveloperFeedback),
  backendTool('call_llm', schemas.CallLlmSchema, read),
  backendTool('spawn_session', schemas.SpawnSessionSchema, block),
  backendTool('browser_tool', schemas.BrowserToolSchema, allow),
  tool('set_session_labels', schemas.SetSessionLabelsSchema, block, self.handleSetSessionLabels),
  tool('set_session_status', schemas.SetSessionStatusSchema, block, self.handleSetSessionStatus),
  tool('get_session_info', schemas.GetSessionInfoSchema, read, self.handleGetSessionInfo),
  tool('list_sessions', schemas.ListSessionsSchema, read, self.handleListSessions),
  tool('list_background_tasks', schemas.ListBackgroundTasksSchema, read, self.handleListBackgroundTasks),
  tool('send_agent_message', schemas.SendAgentMessageSchema, block, self.handleSendAgentMessage),
  tool('list_flows', schemas.ListFlowsSchema, read, handleListFlows),
  tool('get_flow_run', schemas.GetFlowRunSchema, read, handleGetFlowRun),
  tool('run_flow', schemas.RunFlowSchema, block, handleRunFlow),
  tool('build_process', schemas.BuildAirProcessSchema, allow, handleBuildAirProcess),
  tool('read_canvas', schemas.ReadAirCanvasSchema, read, handleReadAirCanvas),
  tool('edit_canvas', schemas.EditAirCanvasSchema, allow, handleEditAirCanvas),
  tool('list_messaging_channels', schemas.ListMessagingChannelsSchema, read, handleListMessagingChannels),
  tool('unbind_messaging_channel', schemas.UnbindMessagingChannelSchema, block, handleUnbindMessagingChannel),
];

const namesOf = (keep: (definition: SessionToolDef) => boolean): ReadonlySet<string> =>
  new Set(SESSION_TOOL_DEFS.filter(keep).map(({ name }) => name));

export const SESSION_TOOL_NAMES = namesOf(() => true);
export const SESSION_BACKEND_TOOL_NAMES = namesOf(({ executionMode }) => executionMode === 'backend');
export const SESSION_REGISTRY_TOOL_NAMES = namesOf(({ executionMode }) => executionMode === 'registry');
export const SESSION_SAFE_ALLOWED_TOOL_NAMES = namesOf(({ safeMode }) => safeMode === 'allow');
export const SESSION_SAFE_BLOCKED_TOOL_NAMES = namesOf(({ safeMode }) => safeMode === 'block');
export const SESSION_TOOL_REGISTRY: ReadonlyMap<string, SessionToolDef> = new Map(
  SESSION_TOOL_DEFS.map((definition) => [definition.name, definition]),
);

/** What a block of the canvas may use. */
export const AIR_BLOCK_TOOLS: ReadonlySet<string> = new Set<SessionToolName>([
  'browser_tool',
  'transform_data',
  'render_template',
  'script_sandbox',
  'call_llm',
  'mermaid_validate',
  'config_validate',
  'skill_validate',
  'source_test',
  'build_process',
  'read_canvas',
  'edit_canvas',
  'AskUser',
  'SubmitPlan',
  'source_oauth_trigger',
  'source_google_oauth_trigger',
  'source_slack_oauth_trigger',
  'source_microsoft_oauth_trigger',
  'source_credential_prompt',
]);

export interface ToolSelection {
  includeDeveloperFeedback?: boolean;
  /** "air-block" keeps only the tools of a canvas block. */
  profile?: string;
}

export const getSessionToolDefs = ({
  includeDeveloperFeedback = true,
  profile,
}: ToolSelection = {}): SessionToolDef[] =>
  SESSION_TOOL_DEFS.filter(
    ({ name }) =>
      (includeDeveloperFeedback || name !== 'send_developer_feedback') &&
      (profile !== 'air-block' || AIR_BLOCK_TOOLS.has(name)),
  );

export interface JsonToolDef {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export function getToolDefsAsJsonSchema({
  prefix = '',
  includeDeveloperFeedback,
}: { prefix?: string; includeDeveloperFeedback?: boolean } = {}): JsonToolDef[] {
  return getSessionToolDefs({ includeDeveloperFeedback }).map(({ name, description, inputSchema }) => {
    const schema = z.toJSONSchema(inputSchema, { reused: 'inline', io: 'input' });
    const { $schema: _schema, additionalProperties: _additional, ...rest } = schema;
    return { name: prefix + name, description, inputSchema: rest };
  });
}

export const getSessionSafeAllowedToolNames = ({
  prefix = '',
  ...selection
}: ToolSelection & { prefix?: string } = {}): Set<string> =>
  new Set(
    getSessionToolDefs(selection)
      .filter(({ safeMode }) => safeMode === 'allow')
      .map(({ name }) => prefix + name),
  );
