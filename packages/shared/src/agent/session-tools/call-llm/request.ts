import { CallLlmSchema } from '@velto/session-tools-core/backend-tools';
import { z } from 'zod';
import { getModelById, MODEL_REGISTRY } from '../../../config/models.ts';
import type { LLMQueryRequest } from '../../backend/types.ts';
import { processAttachment } from './attachments.ts';
import { OUTPUT_FORMATS } from './output-formats.ts';

export const LLM_QUERY_TIMEOUT_MS = 120_000;

export type CallLlmInput = z.infer<typeof CallLlmSchema>;

export function requirePrompt(prompt: unknown): void {
  if (typeof prompt !== 'string' || !prompt.trim()) throw new Error('Prompt is required and cannot be empty.');
}

/** The catalogue's id for an id, a short name or a display name. */
export function findModelId(model: string): string | undefined {
  const matches = (name: string) => name.toLowerCase() === model.toLowerCase();
  const found =
    getModelById(model) ??
    MODEL_REGISTRY.find(({ shortName }) => matches(shortName)) ??
    MODEL_REGISTRY.find(({ name }) => matches(name));
  return found?.id;
}

export const schemaOf = ({ outputSchema, outputFormat }: CallLlmInput): LLMQueryRequest['outputSchema'] =>
  outputSchema ?? (outputFormat && OUTPUT_FORMATS[outputFormat]);

const tooMuchText = (maxBytes: number) =>
  [
    `Total attachment size exceeds ${maxBytes / 1e6}MB limit.`,
    '',
    'Options:',
    '1. Use line ranges to reduce content: {path: "...", startLine: X, endLine: Y}',
    '2. Split into multiple call_llm calls',
    '3. Remove some attachments',
  ].join('\n');

/** The attached files, then the instructions. Throws what the agent is to read. */
export async function composePrompt(
  { prompt, attachments = [] }: CallLlmInput,
  options: { sessionPath?: string; backendName?: string; maxBytes?: number },
): Promise<string> {
  const { sessionPath, backendName, maxBytes = Infinity } = options;
  const blocks: string[] = [];
  let bytes = 0;
  for (const [index, entry] of attachments.entries()) {
    const file = await processAttachment(entry, index, sessionPath);
    if (file.type === 'error') throw new Error(file.message);
    if (file.type === 'image') {
      const where = backendName ? ` in ${backendName} mode` : '';
      throw new Error(`Attachment ${index + 1}: Image attachments are not supported${where}. Use text files only.`);
    }
    bytes += file.bytes;
    if (bytes > maxBytes) throw new Error(tooMuchText(maxBytes));
    blocks.push(`<file path="${file.filename}">\n${file.content}\n</file>`);
  }
  return [...blocks, prompt].join('\n\n');
}

const demandJson = (schema: object) =>
  [
    'You MUST respond with valid JSON matching this schema:',
    JSON.stringify(schema, null, 2),
    '',
    'Respond with ONLY the JSON object, no other text or markdown formatting.',
  ].join('\n');

interface CallLlmOptions {
  backendName: string;
  sessionPath?: string;
  /** The id to use instead; nothing leaves the choice to the backend. */
  validateModel?: (model: string) => string | undefined;
}

/** For backends that can't enforce a schema, so it is also written into the system prompt. */
export async function buildCallLlmRequest(
  input: Record<string, unknown>,
  { validateModel = (model) => model, ...place }: CallLlmOptions,
): Promise<LLMQueryRequest> {
  requirePrompt(input.prompt);
  const checked = CallLlmSchema.safeParse(input);
  if (!checked.success) throw new Error(`Invalid arguments for call_llm:\n${z.prettifyError(checked.error)}`);
  const { model, systemPrompt, maxTokens, temperature } = checked.data;
  const outputSchema = schemaOf(checked.data);
  return {
    prompt: await composePrompt(checked.data, place),
    systemPrompt: [systemPrompt, outputSchema && demandJson(outputSchema)].filter(Boolean).join('\n\n') || undefined,
    model: (model && validateModel(findModelId(model) ?? model)) || undefined,
    maxTokens,
    temperature,
    outputSchema,
  };
}
