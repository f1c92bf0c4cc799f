/*
 * Takes the place of fetch for model requests: a POST that an adapter accepts has its JSON body
 * rewritten, and the answer comes back without the metadata fields. `rewrite` has three outcomes,
 * which `interceptedFetch` tells apart: options to send, a finished 400 answer, or undefined for
 * sending the caller's own request. In each case the answer passes through `logResponse` on its
 * way out.
 */
import { isRecord } from '../utils/is-record.ts';
import type { ApiAdapter } from './adapters/api-adapter.ts';
import { createMalformedBodyResponse, MalformedBodyError } from './adapters/malformed-body.ts';
import { findAdapter } from './adapters/select-adapter.ts';
import { DEBUG, debugLog } from './debug-log.ts';
import { stripMetadataFieldsFromRawJson } from './metadata-fields.ts';
import { proxyOptions } from './proxy.ts';
import {
  headersOf,
  methodOf,
  resolveRequestContext,
  urlOf,
  withoutHeader,
  type FetchInput,
} from './request-context.ts';
import { rememberLastOutgoingRequest } from './request-summary.ts';
import { logResponse, toCurl } from './traffic-log.ts';
import { redactKnownSecrets, rememberSecrets } from '../utils/redact-secrets.ts';
import { setStoredError } from './stored-error.ts';
import { limitResponse } from '../utils/network/response-text.ts';
import { keepSecrets } from '../utils/network/secret-fetch.ts';

/**
 * Bound when the module loads, so that sending does not run in a circle if the global fetch is
 * replaced later on. The module must therefore be loaded before such a replacement.
 */
export const originalFetch: typeof fetch = globalThis.fetch.bind(globalThis);
const sendOn = keepSecrets(originalFetch);
const send = async (...request: Parameters<typeof fetch>) => limitResponse(await sendOn(...request));

/** Where a request can't be rewritten, it is sent as its caller made it. */
export async function interceptedFetch(input: FetchInput, options?: RequestInit): Promise<Response> {
  const url = urlOf(input);
  const startedAt = Date.now();
  // Comes before the first log line and before sending, because `cleanAnswer` later redacts the
  // secrets known by then.
  rememberSecrets(headersOf(input, options));
  if (DEBUG) {
    debugLog(`\n${'='.repeat(80)}`);
    debugLog('→ REQUEST');
    debugLog(toCurl(url, options));
  }
  const adapter = methodOf(input, options) === 'POST' ? findAdapter(url) : undefined;
  const rewritten = adapter && (await rewrite(input, options, adapter));
  // Has to be asked before the next line, where a Response would pass as request options, since it
  // is truthy too.
  if (rewritten instanceof Response) return logResponse(rewritten, url, startedAt, adapter);
  if (rewritten) return logResponse(await cleanAnswer(await send(url, rewritten), adapter), url, startedAt, adapter);
  // The proxy is looked up here again, because this path is also taken when no adapter fits or the
  // rewriting failed.
  const response = await send(input, withProxy(options, await proxyOptions(url)));
  return logResponse(response, url, startedAt);
}

/**
 * Undefined when there was nothing to rewrite, or when it failed; an answer when the provider would refuse it. Sends
 * nothing yet: taken for a failure of ours, a broken connection would cost the whole conversation twice.
 */
async function rewrite(
  input: FetchInput,
  callerOptions: RequestInit | undefined,
  adapter: ApiAdapter,
): Promise<RequestInit | Response | undefined> {
  const url = urlOf(input);
  try {
    const { bodyText, options } = await resolveRequestContext(input, callerOptions);
    const body: unknown = bodyText ? JSON.parse(bodyText) : undefined;
    // An empty body text arrives here as undefined, and arrays or plain values are no records
    // either; all of them go on unchanged.
    if (!isRecord(body)) return undefined;
    adapter.injectMetadataIntoHistory(adapter.addMetadataToTools(body));
    // Checked after the history step, which for the Responses API repairs what it can, so only
    // what is still wrong afterwards is refused.
    adapter.validateOutgoingBody?.(body);
    const changed = adapter.modifyRequest?.(url, options, body) ?? { options, body };
    // The caller may have counted its own text.
    const uncounted = withoutHeader(changed.options, 'content-length');
    // `body` stands last so that it replaces the caller's body among the spread options.
    const sent = { ...withProxy(uncounted, await proxyOptions(url)), body: JSON.stringify(changed.body) };
    // Noted before sending, because the explanation of an empty 400 is built from this summary
    // once the answer is there.
    rememberLastOutgoingRequest(url, changed.body, adapter);
    debugLog(`[${adapter.name}] Intercepted request to ${url}`);
    return sent;
  } catch (error) {
    // Only this error stops the request; after any other one the caller's request is sent
    // untouched.
    if (error instanceof MalformedBodyError) return refuse(error, adapter);
    debugLog(`[${adapter.name}] FETCH modification failed:`, error);
    return undefined;
  }
}

/**
 * The caller's options are spread last and win over those of the proxy. Without a proxy they are
 * returned as they are, undefined included.
 */
const withProxy = (options: RequestInit | undefined, proxy: object): RequestInit | undefined =>
  Object.keys(proxy).length > 0 ? { ...proxy, ...options } : options;

async function cleanAnswer(response: Response, adapter: ApiAdapter): Promise<Response> {
  const { status, statusText, headers, body } = response;
  const type = headers.get('content-type') ?? '';
  if (body && type.includes('text/event-stream')) {
    debugLog(`[${adapter.name}] Creating SSE processor (${adapter.stripsSseMetadata ? 'strip' : 'capture'})`);
    // Transforming the stream instead of reading it lets each piece reach the agent while the
    // answer still runs.
    return new Response(body.pipeThrough(adapter.createSseProcessor()), { status, statusText, headers });
  }
  const isError = status >= 400;
  if (!body || !(isError || type.includes('application/json'))) return response;
  // Read as a whole, since a member could be split between two chunks. Errors of any other content
  // type come here too, and the pattern doesn't need valid JSON.
  const text = stripMetadataFieldsFromRawJson(await response.text());
  // Services repeat a refused key, and the agent keeps the message in its conversation.
  return new Response(isError ? redactKnownSecrets(text) : text, { status, statusText, headers });
}

function refuse(error: MalformedBodyError, adapter: ApiAdapter): Response {
  debugLog(`[${adapter.name}] Outgoing body validation failed (${error.code}); synthesizing 400 response`);
  const statusText = 'Bad Request (blocked by Velto)';
  setStoredError({ status: 400, statusText, message: error.detail, timestamp: Date.now() });
  return createMalformedBodyResponse(error);
}
