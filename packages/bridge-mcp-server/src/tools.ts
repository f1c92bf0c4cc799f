import { HTTP_METHODS } from '@velto/shared/sources/api/request';
import { maskedWord } from '@velto/shared/sources/inline-secrets';
import { z } from 'zod';
import type { BridgeSource } from './source.ts';

const MAX_GUIDE_LENGTH = 2_000;

export const ApiCallSchema = z.object({
  path: z.string().describe('API endpoint path, e.g., "/search" or "/v1/completions"'),
  method: z.enum(HTTP_METHODS).describe('HTTP method'),
  params: z.looseObject({}).optional().describe('Request body (POST/PUT/PATCH) or query parameters (GET)'),
  _intent: z.string().optional().describe('Describe what you are trying to accomplish (1-2 sentences)'),
});
export type ApiCall = z.infer<typeof ApiCallSchema>;

export const toolNameOf = ({ slug }: BridgeSource): string => `api_${slug}`;

export function buildToolDescription({ name, baseUrl, guideRaw = '' }: BridgeSource): string {
  const head = `Make authenticated requests to ${name} API (${maskedWord(baseUrl)})\n\nAuthentication is handled automatically.\n\n`;
  const isCut = guideRaw.length > MAX_GUIDE_LENGTH;
  const note = isCut ? '\n\n[Guide truncated - see source guide.md for full documentation]' : '';
  return head + guideRaw.slice(0, MAX_GUIDE_LENGTH) + note;
}

export function createTools(sources: BridgeSource[]) {
  const { $schema: _dialect, ...inputSchema } = z.toJSONSchema(ApiCallSchema, { io: 'input' });
  return sources.map((source) => ({
    name: toolNameOf(source),
    description: buildToolDescription(source),
    inputSchema,
  }));
}
