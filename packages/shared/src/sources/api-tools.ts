import { isDeepStrictEqual } from 'node:util';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { createLogger } from '../utils/debug.ts';
import {
  formatBytes,
  guardLargeResult,
  looksLikeBinary,
  MAX_DOWNLOAD_SIZE,
  type Summarize,
} from '../utils/large-response.ts';
import { buildHeaders, buildUrl, hideCredential, HTTP_METHODS, mergeHeaders } from './api/request.ts';
import type { ApiAuth, ApiParams } from './api/request.ts';
import { maskedWord } from './inline-secrets.ts';
import type { ApiCredential } from './credentials/api-credential.ts';
import { messageOf } from '../utils/message-of.ts';
import { secretFetch } from '../utils/network/secret-fetch.ts';

const log = createLogger('api-tools');
/** An error text is never saved to a file, yet it must not fill the model's context. */
const MAX_ERROR_LENGTH = 48_000;
const MAX_HINT_LENGTH = 4_000;

export interface ApiConfig {
  /** The source's slug. */
  name: string;
  baseUrl: string;
  auth?: ApiAuth;
  defaultHeaders?: Record<string, string>;
  docsUrl?: string;
  onAnswer?(answer: Response): void;
}

/**
 * Asked at every call, so that a credential that changes during a session counts at once; and once more with one that
 * the service has refused.
 */
export type CredentialGetter = (refused?: ApiCredential) => Promise<ApiCredential | null | undefined>;
export type ApiCredentialSource = ApiCredential | CredentialGetter;

export interface ApiServer {
  type: 'sdk';
  name: string;
  instance: McpServer;
}

export const isTokenGetter = (credential: unknown): credential is CredentialGetter => typeof credential === 'function';

const INPUT = z.object({
  path: z.string().describe('API endpoint path, e.g., "/search" or "/v1/completions"'),
  method: z.enum(HTTP_METHODS).describe('HTTP method - check documentation for correct method per endpoint'),
  params: z
    .record(z.string(), z.unknown())
    .optional()
    .describe(
      'Request body (POST/PUT/PATCH) or query parameters (GET). For non-JSON bodies, pass { _rawBody: "raw string content", _contentType: "text/plain" } — _rawBody is sent as-is without JSON encoding, _contentType defaults to text/plain if omitted',
    ),
  _intent: z
    .string()
    .optional()
    .describe('REQUIRED: Describe what you are trying to accomplish with this API call (1-2 sentences)'),
});
type ApiCall = z.infer<typeof INPUT>;

export function buildToolDescription({ name, baseUrl, docsUrl }: ApiConfig): string {
  return `Make authenticated requests to the ${name} API (${maskedWord(baseUrl)}).

Authentication is handled automatically — pass path, method, and params.
For non-JSON request bodies, use params: { _rawBody: "raw content", _contentType: "text/plain" }. The _rawBody value is sent as-is without JSON encoding.

**Before the first call, Read the source guide at sources/${name}/guide.md** — it documents available endpoints, required params, and any quirks. The Read is required before the first call (enforced) and again after compaction.

**Binary responses** (PDFs, images, archives) are auto-saved to the session downloads folder; reference the returned path when telling the user about downloaded files.${docsUrl ? `\n\nOfficial docs: ${docsUrl}` : ''}`;
}

function buildBody(method: string, params: ApiParams = {}): { body?: string; headers?: Record<string, string> } {
  if (method === 'GET' || Object.keys(params).length === 0) return {};
  const { _rawBody: raw, _contentType: type } = params;
  if (typeof raw !== 'string') return { body: JSON.stringify(params) };
  return { body: raw, headers: { 'Content-Type': typeof type === 'string' ? type : 'text/plain' } };
}

const tooLarge = (size: number) =>
  `Response too large: ${formatBytes(size)} exceeds ${formatBytes(MAX_DOWNLOAD_SIZE)} limit. Use a streaming download tool for large files.`;

/** The bytes, or the size from which they were not read on. */
async function readBody(response: Response): Promise<Buffer | number> {
  const declared = Number.parseInt(response.headers.get('content-length') ?? '', 10);
  if (declared > MAX_DOWNLOAD_SIZE) {
    await response.body?.cancel();
    return declared;
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_DOWNLOAD_SIZE) return size;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function send(config: ApiConfig, credential: ApiCredential, { path, method, params }: ApiCall, signal?: AbortSignal) {
  const { body, headers: bodyHeaders } = buildBody(method, params);
  const headers = mergeHeaders(buildHeaders(config.auth, credential, config.defaultHeaders), bodyHeaders);
  const urlWith = (key: ApiCredential) => buildUrl(config.baseUrl, path, method, params, config.auth, key);
  log.debug(`${method} ${urlWith('***')}; headers: ${Object.keys(headers).join(', ')}; body: ${body?.length ?? 0}`);
  return secretFetch(urlWith(credential), { method, headers, body, signal });
}

/**
 * Many services say only beside the body where the next page is, and how long to wait. Without it a first page passes
 * for everything there is.
 */
function hintsOf({ headers }: Response): string {
  const [link, wait] = [headers.get('link') ?? '', headers.get('retry-after')];
  const hints = [/rel="?next\b/i.test(link) && `Link: ${link}`, wait && `Retry-After: ${wait}`];
  return hints.map((hint) => (hint ? `\n\n[${hint.slice(0, MAX_HINT_LENGTH)}]` : '')).join('');
}

const answer = (text: string) => ({ content: [{ type: 'text' as const, text }] });

export function createApiTool(
  config: ApiConfig,
  source: ApiCredentialSource,
  sessionPath?: string,
  summarize?: Summarize,
) {
  const name = `api_${config.name}`;
  async function handler(call: ApiCall, { signal }: { signal?: AbortSignal } = {}) {
    let credential: ApiCredential = '';
    const fail = (reason: string) => {
      const text = hideCredential(reason, credential).slice(0, MAX_ERROR_LENGTH);
      log.debug(text.slice(0, 200));
      return { ...answer(text), isError: true };
    };
    try {
      credential = (isTokenGetter(source) ? await source() : source) ?? '';
      let response = await send(config, credential, call, signal);
      if (response.status === 401 && isTokenGetter(source)) {
        const renewed = await source(credential).catch(() => undefined);
        if (renewed && !isDeepStrictEqual(renewed, credential)) {
          await response.body?.cancel();
          credential = renewed;
          response = await send(config, credential, call, signal);
        }
      }
      config.onAnswer?.(response);
      const bytes = await readBody(response);
      if (typeof bytes === 'number') return fail(tooLarge(bytes));
      const hints = hideCredential(hintsOf(response), credential);
      if (!response.ok) return fail(`API Error ${response.status}: ${bytes.toString()}${hints}`);
      const { params: input, _intent: intent } = call;
      // Before the guard, which saves a long text and has a model summarize it.
      const body = sessionPath && looksLikeBinary(bytes) ? bytes : hideCredential(bytes.toString(), credential);
      const mimeType = response.headers.get('content-type');
      const replacement =
        sessionPath &&
        (await guardLargeResult(body, { sessionPath, toolName: name, mimeType, input, intent, summarize }));
      return answer((replacement || body.toString()) + hints);
    } catch (error) {
      return fail(`Request failed: ${messageOf(error)}`);
    }
  }
  return { name, description: buildToolDescription(config), inputSchema: INPUT.shape, handler };
}

/** The server, running in this process, that offers an API source as one tool. */
export function createApiServer(...settings: Parameters<typeof createApiTool>): ApiServer {
  const { name, description, inputSchema, handler } = createApiTool(...settings);
  const instance = new McpServer({ name, version: '1.0.0' });
  instance.registerTool(name, { description, inputSchema }, handler);
  log.debug(`Created server ${name}`);
  return { type: 'sdk', name, instance };
}
