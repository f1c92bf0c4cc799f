/*
 * Builds the list of session tools from one table, TOOLS, whose keys are the tool names. An entry
 * is a function that still waits for its name: tool and backendTool take the rest, and the last
 * statement passes each key in to finish the definition. Along the way tool wraps the handler so
 * that arguments are parsed against the schema before the handler sees them, while backendTool
 * leaves the handler out. The name types are derived from the same table, so adding an entry there
 * extends them too.
 */
import { z, type ZodObject } from 'zod';
import * as backend from './backend-tools.ts';
import { BROWSER_TOOL_DESCRIPTION } from './browser/help.ts';
import * as canvas from './handlers/canvas.ts';
import * as flows from './handlers/flows.ts';
import * as messaging from './handlers/messaging.ts';
import * as plans from './handlers/plans-and-questions.ts';
import * as preferences from './handlers/preferences.ts';
import { RenderTemplateSchema, handleRenderTemplate } from './handlers/render-template.ts';
import { ScriptSandboxSchema, handleScriptSandbox } from './handlers/script-sandbox.ts';
import * as self from './handlers/self-management.ts';
import * as signIn from './handlers/sources/sign-in.ts';
import { SourceTestSchema, handleSourceTest } from './handlers/sources/source-test.ts';
import { TransformDataSchema, handleTransformData } from './handlers/transform-data.ts';
import * as validate from './handlers/validate.ts';
import { errorResponse, type ToolResult } from './response.ts';
import type { SessionToolContext, ToolHandler } from './types.ts';

/**
 * In the definitions built here, handler is present exactly when executionMode is "registry", but
 * the type does not express this, so a caller has to check before calling it. A missing readOnly
 * or isForBlocks counts as no.
 */
export interface SessionToolDef {
  /**
   * Comes from the keys of TOOLS, so a name without an entry does not compile.
   */
  name: SessionToolName;
  /** What tells the model when to use it. */
  description: string;
  /**
   * An object schema and not just any zod type, since tool arguments are named fields.
   */
  inputSchema: ZodObject;
  /** "backend": each agent backend brings the tool itself. */
  executionMode: 'registry' | 'backend';
  /** Whether it may run in Explore mode. */
  safeMode: 'allow' | 'block';
  /** Changes nothing. */
  readOnly?: boolean;
  /** Whether blocks of the canvas may use it. */
  isForBlocks?: boolean;
  /** Tools of the backends have none. */
  handler?: ToolHandler;
}

/**
 * The flags that differ from tool to tool. safeMode is required, so an entry cannot leave open
 * whether it may run in Explore mode.
 */
type Traits = Pick<SessionToolDef, 'safeMode' | 'readOnly' | 'isForBlocks'>;
/**
 * May run in Explore mode without claiming to change nothing: SubmitPlan and transform_data use
 * it.
 */
const allow: Traits = { safeMode: 'allow' };
/**
 * Differs from allow only by the promise to change nothing. A tool that gains a side effect must
 * move to allow or block.
 */
const read: Traits = { safeMode: 'allow', readOnly: true };
const block: Traits = { safeMode: 'block' };
/**
 * Returns a copy, because the constants above are shared by many entries and setting the flag on
 * them would open those tools to blocks as well. onCanvas(read) gives safeMode "allow", readOnly
 * true and isForBlocks true.
 */
const onCanvas = (traits: Traits): Traits => ({ ...traits, isForBlocks: true });

/**
 * The arguments have the type that comes out of parsing, so a handler needs no casts and stops
 * compiling when its schema no longer fits.
 */
type HandlerOf<Schema extends ZodObject> = (context: SessionToolContext, args: z.output<Schema>) => Promise<ToolResult>;

/** Not every backend checks what its model sends, and a handler would read a wrong value as a missing one. */
function withCheckedArguments<Schema extends ZodObject>(
  name: SessionToolName,
  schema: Schema,
  handler: HandlerOf<Schema>,
): ToolHandler {
  // Has the loose ToolHandler signature, which lets handlers with different argument types sit in
  // one list. The parse below is what justifies passing the stricter type on.
  return async (context, args) => {
    // safeParse reports a failure as a value instead of throwing, so bad input turns into an
    // ordinary tool result.
    const checked = schema.safeParse(args);
    // Passes on the parsed data, not args: zod objects drop keys that the schema does not name, so
    // a new argument stays invisible to its handler until the schema has it. An error thrown by
    // the handler is not caught here and rejects the returned promise.
    if (checked.success) return handler(context, checked.data);
    // Names the tool and the failing fields so that the model can correct its call. If run_flow
    // gets timeout_seconds as the string "10", the answer starts with "Invalid arguments for
    // run_flow:" and no flow is started.
    return errorResponse(`Invalid arguments for ${name}:\n${z.prettifyError(checked.error)}`);
  };
}

/**
 * An entry of TOOLS before it knows its name. Mode keeps "registry" or "backend" visible in the
 * type, which BackendToolName below depends on; without an argument it covers both.
 */
type Define<Mode = SessionToolDef['executionMode']> = (
  name: SessionToolName,
) => SessionToolDef & { executionMode: Mode };

/**
 * Works in two steps so that the name is written once, as the key in TOOLS; the second step also
 * needs it for the error text of the argument check. NoInfer makes inputSchema alone decide what
 * Schema is, so a handler written for other arguments is a type error at its entry and does not
 * influence the inferred type.
 */
const tool =
  <Schema extends ZodObject>(
    traits: Traits,
    description: string,
    inputSchema: Schema,
    handler: HandlerOf<NoInfer<Schema>>,
  ): Define<'registry'> =>
  (name) => ({
    name,
    description,
    inputSchema,
    executionMode: 'registry',
    ...traits,
    handler: withCheckedArguments(name, inputSchema, handler),
  });
/**
 * Sets no handler, so the argument check above does not cover these tools: the schema is handed
 * over with the definition, and applying it is up to the backend.
 */
const backendTool =
  (traits: Traits, description: string, inputSchema: ZodObject): Define<'backend'> =>
  (name) => ({ name, description, inputSchema, executionMode: 'backend', ...traits });

/** Every tool that sessions offer their agents, in the order in which the model sees them. */
const TOOLS = {
  SubmitPlan: tool(
    onCanvas(allow),
    'Submit a plan for the user to review. Write it as a Markdown file into the plans folder of the session first. ' +
      'The turn ends here; the user answers with a new message.',
    plans.SubmitPlanSchema,
    plans.handleSubmitPlan,
  ),
  AskUser: tool(
    onCanvas(allow),
    'Ask the user a question that only they can answer, with choices where they help. ' +
      'The turn ends here; the answer arrives as a new message.',
    plans.AskUserSchema,
    plans.handleAskUser,
  ),
  config_validate: tool(
    onCanvas(read),
    'Check configuration files after you changed them, and before you tell the user that it works.',
    validate.ConfigValidateSchema,
    validate.handleConfigValidate,
  ),
  skill_validate: tool(
    onCanvas(read),
    "Check a skill's SKILL.md: its name, its front matter and its text.",
    validate.SkillValidateSchema,
    validate.handleSkillValidate,
  ),
  mermaid_validate: tool(
    onCanvas(read),
    'Check that a Mermaid diagram can be drawn. Use it for diagrams of more than a few lines.',
    validate.MermaidValidateSchema,
    validate.handleMermaidValidate,
  ),
  source_test: tool(
    onCanvas(allow),
    'Test a source: its configuration, its connection and its sign-in. Enables it when it works.',
    SourceTestSchema,
    handleSourceTest,
  ),
  source_oauth_trigger: tool(
    onCanvas(block),
    'Ask the user to sign in to a source that uses OAuth. The turn ends until they have.',
    signIn.SourceOAuthTriggerSchema,
    signIn.handleSourceOAuthTrigger,
  ),
  source_google_oauth_trigger: tool(
    onCanvas(block),
    'Ask the user to sign in with Google for a source. The turn ends until they have.',
    signIn.SourceOAuthTriggerSchema,
    signIn.handleGoogleOAuthTrigger,
  ),
  source_slack_oauth_trigger: tool(
    onCanvas(block),
    'Ask the user to sign in with Slack for a source. The turn ends until they have.',
    signIn.SourceOAuthTriggerSchema,
    signIn.handleSlackOAuthTrigger,
  ),
  source_microsoft_oauth_trigger: tool(
    onCanvas(block),
    'Ask the user to sign in with Microsoft for a source. The turn ends until they have.',
    signIn.SourceOAuthTriggerSchema,
    signIn.handleMicrosoftOAuthTrigger,
  ),
  source_credential_prompt: tool(
    onCanvas(block),
    'Show the user a form for the credentials of a source. Never ask for secrets in the conversation itself.',
    signIn.CredentialPromptSchema,
    signIn.handleCredentialPrompt,
  ),
  update_user_preferences: tool(
    block,
    'Remember what the user told you about themselves, for all later sessions.',
    preferences.UpdatePreferencesSchema,
    preferences.handleUpdatePreferences,
  ),
  transform_data: tool(
    onCanvas(allow),
    'Run a script that turns files of the session into a new file in its data folder, such as a table for a chart. ' +
      'Use it for data that is too large to read. Outside Execute mode it has no network; ' +
      'Python that names packages in a "# /// script" block gets them in Ask mode too, once the user has agreed.',
    TransformDataSchema,
    handleTransformData,
  ),
  script_sandbox: tool(
    onCanvas(allow),
    'Run a short script for calculations and parsing, and get what it prints. It has no network, starts in the ' +
      "session's data folder and can write only in the session's data, plans and attachments.",
    ScriptSandboxSchema,
    handleScriptSandbox,
  ),
  render_template: tool(
    onCanvas(allow),
    "Render a source's HTML template with data.",
    RenderTemplateSchema,
    handleRenderTemplate,
  ),
  send_developer_feedback: tool(
    allow,
    'Tell the developers of this application about a fault or a missing feature.',
    preferences.SendDeveloperFeedbackSchema,
    preferences.handleSendDeveloperFeedback,
  ),
  call_llm: backendTool(onCanvas(read), backend.CALL_LLM_DESCRIPTION, backend.CallLlmSchema),
  spawn_session: backendTool(block, backend.SPAWN_SESSION_DESCRIPTION, backend.SpawnSessionSchema),
  browser_tool: backendTool(onCanvas(allow), BROWSER_TOOL_DESCRIPTION, backend.BrowserToolSchema),
  set_session_labels: tool(
    block,
    'Replace the labels of a session. Look at the session first: labels you leave out are removed.',
    self.SetSessionLabelsSchema,
    self.handleSetSessionLabels,
  ),
  set_session_status: tool(
    block,
    'Set the status of a session, such as "needs-review". Closing a task is left to the user.',
    self.SetSessionStatusSchema,
    self.handleSetSessionStatus,
  ),
  get_session_info: tool(
    read,
    "Read a session's name, labels, status, folder, model and mode.",
    self.GetSessionInfoSchema,
    self.handleGetSessionInfo,
  ),
  list_sessions: tool(
    read,
    "List the workspace's sessions, filtered and in pages.",
    self.ListSessionsSchema,
    self.handleListSessions,
  ),
  list_background_tasks: tool(
    read,
    'List the background tasks of a session and how they stand.',
    self.ListBackgroundTasksSchema,
    self.handleListBackgroundTasks,
  ),
  send_agent_message: tool(
    block,
    'Send a message to another session. Its agent works on it by itself and may reply later.',
    self.SendAgentMessageSchema,
    self.handleSendAgentMessage,
  ),
  list_flows: tool(
    read,
    "List the workspace's flows: steps that run in a fixed order.",
    flows.ListFlowsSchema,
    flows.handleListFlows,
  ),
  get_flow_run: tool(read, 'Read how a run of a flow stands.', flows.GetFlowRunSchema, flows.handleGetFlowRun),
  run_flow: tool(
    block,
    'Run a flow. Without waiting you are told when it has finished.',
    flows.RunFlowSchema,
    flows.handleRunFlow,
  ),
  build_process: tool(
    onCanvas(allow),
    'Build a process of connected steps on the canvas, one block for each. Nothing is run.',
    canvas.BuildAirProcessSchema,
    canvas.handleBuildAirProcess,
  ),
  read_canvas: tool(
    onCanvas(read),
    'Read the blocks, connections and groups of the canvas.',
    canvas.ReadAirCanvasSchema,
    canvas.handleReadAirCanvas,
  ),
  edit_canvas: tool(
    onCanvas(allow),
    [
      'Change blocks, connections and groups of the canvas, by the ids that read_canvas gives.',
      'The edits are applied in order, all or none. Each "op" takes its own fields:',
      '- add_step: prompt, and any of after (the blocks that feed it), model, permission_mode, sources',
      '- update_block: block, and any of prompt, model, permission_mode, sources, enabled',
      '- connect, disconnect: from, to',
      '- rename_group: group, name',
      '- remove_block: block',
    ].join('\n'),
    canvas.EditAirCanvasSchema,
    canvas.handleEditAirCanvas,
  ),
  list_messaging_channels: tool(
    read,
    'List the chats on messaging platforms that are connected to a session.',
    messaging.ListMessagingChannelsSchema,
    messaging.handleListMessagingChannels,
  ),
  unbind_messaging_channel: tool(
    block,
    'Disconnect this session from its chats on messaging platforms.',
    messaging.UnbindMessagingChannelSchema,
    messaging.handleUnbindMessagingChannel,
  ),
};

/**
 * Depends on TOOLS having no type annotation. Declared as a Record with string keys, it would make
 * this plain string and lose the mode of the entries.
 */
export type SessionToolName = keyof typeof TOOLS;

/**
 * Maps each name to itself or to never and then reads all the values as a union, in which never
 * disappears. SubmitPlan is a Define<'registry'> and drops out; what remains is "call_llm",
 * "spawn_session" and "browser_tool". An entry switched to backendTool joins by itself.
 */
export type BackendToolName = {
  [Name in SessionToolName]: (typeof TOOLS)[Name] extends Define<'backend'> ? Name : never;
}[SessionToolName];

/**
 * Object.entries keeps the order in which the keys are written, which gives the model its order; a
 * key that looks like a whole number would jump to the front. It also widens the keys to string,
 * hence the cast. This runs once, when the module loads.
 */
export const SESSION_TOOL_DEFS: readonly SessionToolDef[] = Object.entries<Define>(TOOLS).map(([name, define]) =>
  define(name as SessionToolName),
);
