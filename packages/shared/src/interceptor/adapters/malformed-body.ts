/**
 * Describes a request that is refused before sending because its tool calls don't fit together,
 * and turns that refusal into an HTTP-style answer. The code and detail given to the error travel
 * unchanged into the JSON of the response.
 */
export type MalformedBodyCode =
  | 'duplicate_tool_call_id'
  | 'missing_tool_call_id'
  | 'missing_call_id'
  | 'orphaned_function_call_output'
  | 'empty_tool_name';

/** A request whose tool calls don't fit together: the API would refuse it without saying why. */
export class MalformedBodyError extends Error {
  readonly code: MalformedBodyCode;
  readonly detail: string;
  readonly adapter: 'openai' | 'openai-responses';

  constructor(adapter: 'openai' | 'openai-responses', code: MalformedBodyCode, detail: string) {
    super(`[${adapter}] Outgoing body rejected: ${code} — ${detail}`);
    // Without this, the error would carry the inherited name 'Error'.
    this.name = 'MalformedBodyError';
    this.code = code;
    this.detail = detail;
    this.adapter = adapter;
  }
}

export function createMalformedBodyResponse({ code, detail }: MalformedBodyError): Response {
  const message =
    `Velto blocked an outgoing request that the API would reject: ${detail}. This typically indicates a ` +
    'streaming-reassembly bug in the upstream endpoint or a stale tool history. Try starting a new session or ' +
    'switching to a different model/endpoint.';
  // `param` is the same for both adapters, so `code` and `message` are what tell the cases apart.
  const body = { error: { type: 'invalid_request_error', code, message, param: 'tool_calls' } };
  const headers = { 'content-type': 'application/json' };
  return new Response(JSON.stringify(body), { status: 400, statusText: 'Bad Request', headers });
}
