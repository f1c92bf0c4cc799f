type Block = { type?: string; text?: unknown };

/** The readable text of a tool result, whatever shape the tool gave it. */
export function toolResultText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (content === undefined || content === null) return '';
  if (Array.isArray(content)) return content.map(blockText).filter(Boolean).join('\n');
  return JSON.stringify(content, null, 2);
}

function blockText(block: unknown): string {
  if (typeof block === 'string') return block;
  const { type, text } = (block ?? {}) as Block;
  if (typeof text === 'string') return text;
  // Inline images are megabytes of base64 that nobody can read.
  if (type === 'image' || type === 'document') return `[${type}]`;
  return JSON.stringify(block);
}

/** Judges a result that doesn't say whether it failed. */
export function looksLikeToolError(content: unknown): boolean {
  if (typeof content === 'object' && content !== null && !Array.isArray(content)) {
    const { is_error, isError, error } = content as Record<string, unknown>;
    return is_error === true || isError === true || (typeof error === 'string' && error !== '');
  }
  return /^\s*(?:<tool_use_error>|\[ERROR\]|Error:)/.test(toolResultText(content));
}

const INTERNAL_FIELDS = new Set(['_intent', '_displayName']);

export const withoutInternalFields = (input: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(input).filter(([name]) => !INTERNAL_FIELDS.has(name)));

/** Agents of a workflow keep their transcripts in a folder that bears its id. */
export const parseWorkflowIdFromTranscriptPath = (text: string | undefined): string | undefined =>
  /[\\/]workflows?[\\/](wf_[A-Za-z0-9_-]+)/.exec(text ?? '')?.[1];
