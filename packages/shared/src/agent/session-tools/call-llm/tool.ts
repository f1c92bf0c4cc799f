import { CALL_LLM_DESCRIPTION, CallLlmSchema } from '@velto/session-tools-core/backend-tools';
import { errorText } from '@velto/session-tools-core/response';
import { MODEL_REGISTRY } from '../../../config/models.ts';
import type { LLMQueryRequest, LLMQueryResult } from '../../backend/types.ts';
import { tool } from '../../claude/sdk.ts';
import { answer, failure } from '../sdk-answer.ts';
import { composePrompt, findModelId, requirePrompt, schemaOf, type CallLlmInput } from './request.ts';

const MAX_TOTAL_CONTENT_BYTES = 2_000_000;

const BOTH_SCHEMAS = [
  'Cannot use both outputFormat and outputSchema.',
  '',
  'Options:',
  '1. Use outputFormat for predefined schemas (summary, classification, etc.)',
  '2. Use outputSchema for custom JSON Schema',
].join('\n');
const NO_QUERY = 'No authentication configured for call_llm.\n\nSign in with your AI provider to use this tool.';

interface LLMToolOptions {
  sessionPath: string;
  /** Asked at every call, since the agent behind a session changes. */
  getQueryFn: () => ((request: LLMQueryRequest) => Promise<LLMQueryResult>) | undefined;
}

/** When none is named, the agent asks its connection's fast model, which a proxy may know by a name of its own. */
function chooseModel(model?: string): string | undefined {
  if (!model) return undefined;
  const id = findModelId(model);
  if (id) return id;
  const known = MODEL_REGISTRY.map((entry) => `  - ${entry.id} (${entry.shortName})`);
  throw new Error([`Unknown model: "${model}"`, '', 'Available models:', ...known].join('\n'));
}

async function ask(input: CallLlmInput, { sessionPath, getQueryFn }: LLMToolOptions): Promise<string> {
  requirePrompt(input.prompt);
  if (input.outputFormat && input.outputSchema) throw new Error(BOTH_SCHEMAS);
  const model = chooseModel(input.model);
  const query = getQueryFn();
  if (!query) throw new Error(NO_QUERY);
  const { text, warning } = await query({
    prompt: await composePrompt(input, { sessionPath, maxBytes: MAX_TOTAL_CONTENT_BYTES }),
    systemPrompt: input.systemPrompt || undefined,
    model,
    maxTokens: input.maxTokens,
    temperature: input.temperature,
    outputSchema: schemaOf(input),
  }).catch((error: unknown) => {
    throw new Error(`call_llm failed: ${errorText(error)}`, { cause: error });
  });
  if (warning) return `[Partial result — ${warning}]\n\n${text || '(no text produced before stop)'}`;
  return text || '(Model returned empty response)';
}

/** Lets the agent hand one question to a second model. */
export const createLLMTool = (options: LLMToolOptions) =>
  tool(
    'call_llm',
    CALL_LLM_DESCRIPTION,
    CallLlmSchema.shape,
    (input) => ask(input, options).then(answer, (error) => failure(errorText(error))),
    { annotations: { readOnlyHint: true } },
  );
