/*
 * Replaces a text that is too long for the model by a short message. `handleLargeResponse`
 * estimates the tokens, saves the text, asks for a summary where that is possible, and puts the
 * parts together. Saving comes first, so a summary that fails costs nothing: the message then
 * shows the beginning of the text and still says where the rest is.
 */
import { attempt } from '@velto/core/attempt';
import { createLogger } from '../debug.ts';
import { estimateTokensDensityAware } from '../content/token-estimate.ts';
import { saveLargeResponse, type SavedFile } from './files.ts';

export const TOKEN_LIMIT = 12_000;
export const TOKEN_LIMIT_FLOOR = 2_000;
export const PER_RESULT_CONTEXT_FRACTION = 0.1;
/**
 * Counted in estimated tokens, like the limits above. A longer text is saved and previewed, but
 * not sent to the summarizer.
 */
export const MAX_SUMMARIZATION_INPUT = 100_000;
const PREVIEW_LENGTH = 2_000;
const log = createLogger('large-response');

/**
 * Null and an empty string both count as no summary.
 */
export type Summarize = (prompt: string) => Promise<string | null>;

interface LargeResponseContext {
  toolName: string;
  /**
   * Goes into the file's name as well as into the prompt.
   */
  path?: string;
  input?: unknown;
  intent?: string;
  userRequest?: string;
}

interface LargeResponse {
  text: string;
  sessionPath: string;
  context: LargeResponseContext;
  summarize?: Summarize;
  contextWindow?: number;
}

interface LargeResponseOutcome {
  message: string;
  /** Empty when the text could not be saved. */
  filePath: string;
  wasSummarized: boolean;
}

/**
 * A tenth of the context window, kept between 2,000 and 12,000: a window of 8,000 gives 2,000, one
 * of 50,000 gives 5,000 and one of 200,000 gives 12,000. An unknown window, given as zero or left
 * out, gets the full limit.
 */
export function tokenLimitFor(contextWindow = 0): number {
  if (contextWindow <= 0) return TOKEN_LIMIT;
  return Math.min(TOKEN_LIMIT, Math.max(TOKEN_LIMIT_FLOOR, Math.floor(contextWindow * PER_RESULT_CONTEXT_FRACTION)));
}

/** Nothing when the text is short enough for the model. */
export async function handleLargeResponse(response: LargeResponse): Promise<LargeResponseOutcome | undefined> {
  const { text, sessionPath, context, contextWindow } = response;
  const tokens = estimateTokensDensityAware(text);
  if (tokens <= tokenLimitFor(contextWindow)) return undefined;
  const file = saveLargeResponse(sessionPath, context.toolName, context.path ?? '', text);
  // A summary is only made when the full text is on disk, where the agent can look up what the
  // summary leaves out.
  const summary = file && tokens <= MAX_SUMMARIZATION_INPUT ? await summaryOf(response) : undefined;
  const message = formatLargeResponseMessage({ tokens, file, summary, preview: text.slice(0, PREVIEW_LENGTH) });
  return { message, filePath: file?.absolutePath ?? '', wasSummarized: summary !== undefined };
}

async function summaryOf({ text, context, summarize }: LargeResponse): Promise<string | undefined> {
  try {
    // The `await` has to stand inside the `try`, or a rejected promise would get past the `catch`.
    // Turning empty answers into `undefined` keeps `wasSummarized` in step with the message.
    return (await summarize?.(buildSummarizationPrompt(text, context))) || undefined;
  } catch (error) {
    log.debug('The summary failed:', error);
    return undefined;
  }
}

/**
 * The absolute path serves the reading tools, while `transform_data` is given the one relative to
 * the session's folder.
 */
const fileReference = ({ absolutePath, relativePath }: SavedFile) => `Full data saved to: ${absolutePath}
- Use Read/Grep to access specific content
- Use transform_data with inputFiles: ["${relativePath}"] for data analysis`;

export function formatLargeResponseMessage(parts: {
  tokens: number;
  file?: SavedFile;
  summary?: string;
  preview?: string;
}): string {
  const { tokens, file, summary, preview } = parts;
  const head = summary ? `[Large response (~${tokens} tokens) summarized]` : `[Response too large (~${tokens} tokens)]`;
  const body = summary || (preview && `Preview:\n${preview}...`);
  // Parts that are missing drop out with their blank lines, so an unsaved text gives just the head
  // and the preview.
  return [head, file && fileReference(file), body].filter(Boolean).join('\n\n');
}

function describeInput(input: unknown): string {
  if (input === undefined) return 'No specific parameters provided.';
  // `JSON.stringify` throws on circular input and on a BigInt, and that must not cost the summary.
  return attempt(() => `Request parameters: ${JSON.stringify(input)}`, 'Request parameters: [non-serializable input]');
}

/**
 * The intent wins over the user's request, and only one of them is put in. Both are cut, so that
 * they can't crowd the prompt.
 */
function describeGoal({ intent, userRequest }: LargeResponseContext): string {
  if (intent) return `\nThe AI assistant's goal: "${intent.slice(0, 500)}"`;
  return userRequest ? `\nUser's original request: "${userRequest.slice(0, 300)}"` : '';
}

/**
 * The text goes in uncut; it is the caller that keeps it within `MAX_SUMMARIZATION_INPUT`.
 */
export function buildSummarizationPrompt(text: string, context: LargeResponseContext): string {
  return `You are summarizing a tool result that was too large to fit in context.

Tool: ${context.toolName}
${context.path ? `Endpoint: ${context.path}` : ''}
${describeInput(context.input)}
${describeGoal(context)}


Your task:
1. Extract the MOST RELEVANT information based on the stated goal or request above
2. Preserve key data points, IDs, URLs, and actionable information that relate to the goal
3. Summarize long text content but keep essential details needed to complete the task
4. Format the output cleanly for the AI assistant to use

Tool result to summarize:
${text}

Provide a concise but comprehensive summary that captures the essential information needed to accomplish the stated goal.`;
}
