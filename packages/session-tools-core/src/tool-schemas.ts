/*
 * Describes in zod what a model may send to the session tools: the shapes decide what parses, and
 * the describe texts, worded for the model, say what a field means. The small schemas at the top
 * and blockSettings are shared, so a change to one of them reaches several tools. Parsing judges
 * fields one by one. Rules that tie two fields together, and defaults or limits that stand only in
 * a description, are left to the code that receives the parsed values. tool-table.ts joins schemas
 * of these names to tools and their handlers.
 */
import { z } from 'zod';

/**
 * Shared freely because describe and optional return a new schema: describing one field does not
 * change the text of another.
 */
const text = z.string();
const texts = z.array(text);
/**
 * Parsing fills in no default, so a call without it arrives as undefined and the receiver has to
 * pick the current session itself.
 */
const sessionId = text.optional().describe('Session to act on; your own session when left out');
const sourceSlug = text.describe("The source's slug, which is also its folder name under sources/");

export const SubmitPlanSchema = z.object({
  planPath: text.describe('Absolute path of the plan file that you wrote'),
});

/**
 * An empty options list parses, while QuestionRequest in types.ts promises a list that is never
 * empty and requires allowFreeText. Whatever turns these arguments into a request has to settle
 * both.
 */
export const AskUserSchema = z.object({
  question: text.describe('The question, complete and understandable by itself'),
  options: texts.optional().describe('Choices to offer, each a short answer'),
  allowFreeText: z.boolean().optional().describe('Whether the user may type an answer of their own'),
});

/**
 * The targets have counterparts among the ConfigValidators of types.ts; "sources" has two, for one
 * source or for all. A sourceSlug next to another target, such as "statuses", still parses.
 */
export const ConfigValidateSchema = z.object({
  target: z
    .enum(['config', 'sources', 'statuses', 'preferences', 'permissions', 'automations', 'tool-icons', 'all'])
    .describe('Which configuration files to check'),
  sourceSlug: text.optional().describe('With "sources" or "permissions": check only this source'),
});

export const SkillValidateSchema = z.object({
  skillSlug: text.describe("The skill's slug, which is also its folder name"),
});

export const MermaidValidateSchema = z.object({ code: text.describe('Source of the diagram, without code fences') });

/**
 * The default of autoEnable exists only in its description. Left out, it arrives as undefined,
 * which must not be read as false.
 */
export const SourceTestSchema = z.object({
  sourceSlug,
  autoEnable: z.boolean().optional().describe('Whether a source that works is enabled and activated; true by default'),
});

/**
 * Four sign-in tools share this shape. The provider follows from the tool that was called, not
 * from an argument.
 */
export const SourceOAuthTriggerSchema = z.object({ sourceSlug });

/**
 * CredentialInputMode in types.ts also has "multi-header", which this enum refuses. A model asks
 * for several headers through headerNames instead.
 */
export const CredentialPromptSchema = z.object({
  sourceSlug,
  mode: z.enum(['bearer', 'header', 'query', 'basic']).describe('How the credential is sent'),
  labels: z
    .object({ credential: text.optional(), username: text.optional(), password: text.optional() })
    .optional()
    .describe("Labels of the form's fields"),
  description: text.optional().describe('Why the credential is needed'),
  hint: text.optional().describe('Where the user finds it'),
  headerNames: texts.optional().describe('For several headers: their names, one field for each'),
  passwordRequired: z.boolean().optional().describe('For "basic": whether a password is needed too'),
});

/**
 * An empty object parses, as no field is required, but null does not: optional admits a missing
 * value, not null. The place is flat here, while PreferencesUpdate in types.ts nests city, region
 * and country under location.
 */
export const UpdatePreferencesSchema = z.object({
  name: text.optional().describe("The user's name"),
  timezone: text.optional().describe('Time zone, such as "Europe/Berlin"'),
  city: text.optional(),
  region: text.optional(),
  country: text.optional(),
  notes: text.optional().describe('What else helps to work with this user; replaces the notes so far'),
  includeCoAuthoredBy: z.boolean().optional().describe('Whether commits name the agent as co-author'),
});

/**
 * Both script tools take this list, so a runtime added here is offered by both and both handlers
 * must be able to start it.
 */
const language = z.enum(['python3', 'node', 'bun']);

/**
 * inputFiles is required but may be empty, unlike in the sandbox below. With inputs a.csv and
 * b.csv the script is promised three arguments, the third being the output path.
 */
export const TransformDataSchema = z.object({
  language,
  script: text.describe('Reads its input files from the arguments and writes to the last argument'),
  inputFiles: texts.describe('Paths relative to the session folder, or absolute ones inside it'),
  outputFile: text.describe("File name in the session's data folder"),
});

/**
 * A timeoutMs of 20000 parses: the default of 5000 and the limit of 15000 are for the handler to
 * apply.
 */
export const ScriptSandboxSchema = z.object({
  language,
  script: text,
  inputFiles: texts.optional().describe('Files of the session folder; the script gets their paths as its arguments'),
  stdin: text.optional(),
  timeoutMs: z.number().optional().describe('5000 by default, at most 15000'),
});

/**
 * The values are unknown to the schema, so nested lists and objects pass through as they are; data
 * itself must be an object, not an array.
 */
export const RenderTemplateSchema = z.object({
  source: text.describe('Slug of the source that the template belongs to'),
  template: text.describe('Id of the template'),
  data: z.record(text, z.unknown()).describe('Values for the template'),
});

export const SendDeveloperFeedbackSchema = z.object({ message: text.describe('What is wrong or missing, and where') });

/**
 * Feeds both the check and the text shown to the model, which keeps them in step: 20 attachments
 * parse, 21 do not.
 */
const MAX_ATTACHMENTS = 20;
/**
 * Counting starts at 1, so 0 is refused. Start and end are optional separately, which allows a
 * range that is open on one side.
 */
const lineNumber = z.number().int().min(1).optional();

/**
 * A receiver must handle both forms: a bare string carries no range, an object may carry one.
 */
const LlmAttachmentSchema = z.union([
  text.describe('Simple file path'),
  z
    .object({
      path: text.describe('File path'),
      startLine: lineNumber.describe('First line to include (1-indexed)'),
      endLine: lineNumber.describe('Last line to include (1-indexed)'),
    })
    .describe('File path with optional line range for large files'),
]);

/**
 * An empty prompt is refused, but one made of spaces parses. outputSchema must describe an object
 * at its top, so a type of "array" fails. outputFormat and outputSchema may come together, as
 * nothing here makes them exclude each other.
 */
export const CallLlmSchema = z.object({
  prompt: text.min(1, 'Prompt cannot be empty').describe('Instructions for the LLM'),
  attachments: z
    .array(LlmAttachmentSchema)
    .max(MAX_ATTACHMENTS)
    .optional()
    .describe(
      `File paths on disk (max ${MAX_ATTACHMENTS}). NOT for inline text — put text in prompt instead. ` +
        'Use {path, startLine, endLine} for large files.',
    ),
  model: text.optional().describe('Model ID or short name (e.g., "haiku", "sonnet"). Defaults to a fast model.'),
  systemPrompt: text.optional().describe('Optional system prompt'),
  maxTokens: z.number().int().min(1).max(64_000).optional().describe('Max output tokens (1-64000). Defaults to 4096'),
  temperature: z.number().min(0).max(1).optional().describe('Sampling temperature 0-1'),
  outputFormat: z
    .enum(['summary', 'classification', 'extraction', 'analysis', 'comparison', 'validation'])
    .optional()
    .describe('Predefined output format'),
  outputSchema: z
    .object({ type: z.literal('object'), properties: z.record(text, z.unknown()), required: texts.optional() })
    .describe('JSON Schema for structured output')
    .optional()
    .describe('Custom JSON Schema for structured output'),
});

/**
 * The prompt is optional because a call with help set has none. A call with neither also parses,
 * so the need for a prompt must be checked where the session is created. The permission modes are
 * spelled differently from those in blockSettings: "safe" and "allow-all" are refused there.
 */
export const SpawnSessionSchema = z.object({
  help: z
    .boolean()
    .optional()
    .describe('If true, returns available connections, models, and sources instead of creating a session'),
  prompt: text.optional().describe('Instructions for the new session (required when not in help mode)'),
  name: text.optional().describe('Session name'),
  llmConnection: text.optional().describe('Connection slug (e.g., "anthropic-api", "codex")'),
  model: text.optional().describe('Model ID override'),
  enabledSourceSlugs: texts.optional().describe('Source slugs to enable in the new session'),
  permissionMode: z.enum(['safe', 'ask', 'allow-all']).optional().describe('Permission mode for the new session'),
  thinkingLevel: z
    .enum(['off', 'low', 'medium', 'high', 'xhigh', 'max'])
    .optional()
    .describe(
      'Reasoning level for the new session. Silently ignored on non-reasoning models (e.g. gpt-4o, gemini-2.5-flash). ' +
        'Omit to inherit the workspace default.',
    ),
  labels: texts.optional().describe('Labels for the new session'),
  workingDirectory: text.optional().describe('Working directory for the new session'),
  projectId: text
    .optional()
    .describe(
      'Workspace project id to bind the new session to. Inherits the project working directory unless overridden.',
    ),
  attachments: z
    .array(
      z.object({
        path: text.describe('Absolute file path on disk'),
        name: text.optional().describe('Display name (defaults to file basename)'),
      }),
    )
    .optional()
    .describe('Files to include with the prompt'),
});

/**
 * The value is not brought into one form here: whoever runs the command gets either a string still
 * to be split or a list whose parts are already separate.
 */
export const BrowserToolSchema = z.object({
  command: z
    .union([text, texts])
    .describe(
      'Browser command as a string (e.g., "click @e1") or array (e.g., ["evaluate", "var x = 1; x + 2"]). Array mode preserves semicolons and whitespace in arguments.',
    ),
});

/**
 * Labels are required, so forgetting them is an error, not a wish to clear them. An empty list is
 * valid and, as the list replaces what was there, stands for no labels.
 */
export const SetSessionLabelsSchema = z.object({
  sessionId,
  labels: texts.describe('Label ids, or "id::value" for labels with a value; replaces all labels'),
});
export const SetSessionStatusSchema = z.object({ sessionId, status: text.describe('Id or name of a status') });
export const GetSessionInfoSchema = z.object({ sessionId });
/**
 * A limit of 500 parses, so the default of 20 and the cap of 100 belong to the handler. An offset
 * may be 0, a limit may not.
 */
export const ListSessionsSchema = z.object({
  status: text.optional().describe('Id of a status'),
  label: text.optional().describe('As sessions carry it: the id of a label, or "id::value"'),
  search: text.optional().describe('Part of the name'),
  sortBy: z.enum(['recent', 'name', 'status']).optional(),
  limit: z.number().int().min(1).optional().describe('20 by default; no page holds more than 100'),
  offset: z.number().int().min(0).optional(),
});
export const ListBackgroundTasksSchema = z.object({ sessionId });
/**
 * Declares its own sessionId instead of the shared one: a message needs a named receiver and must
 * not fall back to the sender's session.
 */
export const SendAgentMessageSchema = z.object({
  sessionId: text.describe('The session that gets the message'),
  message: text,
  attachments: z.array(z.object({ path: text, name: text.optional() })).optional(),
});

export const ListFlowsSchema = z.object({ search: text.optional().describe('Part of the slug, title or description') });
export const GetFlowRunSchema = z.object({
  flow: text.describe("The flow's slug"),
  run_id: text.optional().describe('The latest run when left out'),
});
/**
 * A timeout of 0.5 parses and 0 does not; a caller that does not want to wait says so with wait.
 */
export const RunFlowSchema = z.object({
  flow: text.describe("The flow's slug"),
  params: z.record(text, z.unknown()).optional().describe("Values for the flow's parameters, by their names"),
  input: text.optional().describe('Text for the whole run'),
  wait: z.boolean().optional().describe('Whether to wait for the end of the run'),
  timeout_seconds: z.number().positive().optional().describe('How long to wait; the run goes on afterwards'),
});

/**
 * A plain object of schemas, meant to be spread into the steps and the edits of the canvas below.
 * A setting added here appears in both, and the edit_canvas description in tool-table.ts lists
 * these fields by hand.
 */
const blockSettings = {
  model: text.optional().describe('Model ID'),
  permission_mode: z.enum(['explore', 'ask', 'execute']).optional(),
  sources: texts.optional().describe('Slugs of the sources that the block may use'),
  enabled: z.boolean().optional().describe('False mutes the block'),
};

/**
 * The names in after are ids from the same call: a step "b" with after ["a"] follows step "a".
 * Parsing does not look up whether such a step exists.
 */
export const BuildAirProcessSchema = z.object({
  steps: z.array(
    z.object({
      id: text.optional().describe('Name of the step within this call; every step needs one'),
      prompt: text,
      after: texts.optional().describe('The steps that it follows'),
      ...blockSettings,
    }),
  ),
});
/**
 * A tool without arguments still needs an object schema, because SessionToolDef asks for one. An
 * empty object parses, undefined does not.
 */
export const ReadAirCanvasSchema = z.object({});
/**
 * One flat shape serves all the operations, so op is the only required field and {op: "connect"}
 * parses without from and to. Which fields an operation needs is told to the model in the
 * edit_canvas description; a new operation has to be added there as well as here.
 */
export const EditAirCanvasSchema = z.object({
  edits: z.array(
    z.object({
      op: z.enum(['add_step', 'update_block', 'connect', 'disconnect', 'rename_group', 'remove_block']),
      block: text.optional(),
      prompt: text.optional(),
      after: texts.optional(),
      ...blockSettings,
      from: text.optional(),
      to: text.optional(),
      group: text.optional(),
      name: text.optional(),
    }),
  ),
});

export const ListMessagingChannelsSchema = z.object({ sessionId });
/**
 * Takes no sessionId, unlike the listing above: the tool is described as acting on the current
 * session.
 */
export const UnbindMessagingChannelSchema = z.object({
  platform: text.optional().describe('Only this platform; all when left out'),
});
