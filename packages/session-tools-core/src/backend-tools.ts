/*
 * Defines zod schemas for three tools, calling a secondary model, spawning a session and driving
 * the browser, with description texts for the first two. The texts name parameters of the schemas,
 * so a renamed field has to change in both. The schemas check shape and range alone: defaults and
 * dependencies between fields are told to the model in words, and parsing neither fills in the
 * former nor enforces the latter.
 */
import { z } from 'zod';

// The tools that each agent backend brings itself: what the model is told of them, and what they take.

const text = z.string();
const texts = z.array(text);

/**
 * The empty string gives a blank line between the list and the advice below it. The range object
 * in the last line is the second form of `LlmAttachmentSchema`.
 */
export const CALL_LLM_DESCRIPTION = [
  'Invoke a secondary LLM for focused subtasks. Use for:',
  '- Cost optimization: use a smaller model for simple tasks (summarization, classification)',
  '- Structured output: JSON schema compliance via native backend support',
  '- Parallel processing: call multiple times in one message - all run simultaneously',
  '- Context isolation: process content without polluting main context',
  '',
  "Put text/content directly in the 'prompt' parameter. Do NOT pass inline text via attachments.",
  "Only use 'attachments' for existing file paths on disk - the tool loads file content automatically.",
  'For large files (>2000 lines), use {path, startLine, endLine} to select a portion.',
].join('\n');

/**
 * Used for both the check and the description, so the limit the model reads is the one that is
 * enforced: 20 attachments pass and 21 fail.
 */
const MAX_ATTACHMENTS = 20;
/**
 * Shared by both ends of a range. `describe` returns a new schema, so each use gets its own text
 * and this one stays without.
 */
const lineNumber = z.number().int().min(1).optional();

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
 * An empty prompt fails, while one of blanks passes, as nothing trims it. An omitted `maxTokens`
 * stays undefined after parsing; the 4096 stands only in the description. `outputSchema` has to
 * describe an object at its top and to have `properties`, whose contents are not checked.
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
 * Each item becomes a paragraph of its own. Where two sentences belong together, a single line
 * break inside the item keeps them in one paragraph.
 */
export const SPAWN_SESSION_DESCRIPTION = [
  'Create a new session that runs independently with its own prompt, connection, model, and sources.',
  'Use this to delegate tasks to parallel sessions — research, analysis, drafts, or any work that benefits from separate context.',
  "Call with help=true first to discover available connections, models, and sources.\nWhen spawning, the 'prompt' parameter is required.",
  'Optional overrides: model, llmConnection, permissionMode, thinkingLevel, enabledSourceSlugs, labels, workingDirectory. Omitted fields inherit from the spawning session or the workspace default.',
  'thinkingLevel is silently ignored on non-reasoning models (e.g. gpt-4o, gemini-2.5-flash) — the SDK drops the reasoning param rather than erroring.',
  "The spawned session appears in the session list and runs fire-and-forget.\nOnly use 'attachments' for existing file paths on disk — the tool reads them automatically.",
].join('\n\n');

/**
 * `prompt` is optional because a call with `help` set comes without one. The schema can't express
 * that link, so even {} parses, and a missing prompt has to be caught after parsing. Unlike those
 * of `CallLlmSchema`, attachments here are objects only, with no bare paths and no upper limit.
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
 * In the array form each item is one argument, so the semicolon in "var x = 1; x + 2" does not end
 * the command. An empty string or array passes here; `executeBrowserToolCommand` rejects it with
 * "Missing command".
 */
export const BrowserToolSchema = z.object({
  command: z
    .union([text, texts])
    .describe(
      'Browser command as a string (e.g., "click @e1") or array (e.g., ["evaluate", "var x = 1; x + 2"]). Array mode preserves semicolons and whitespace in arguments.',
    ),
});
