import { ReadableStream } from 'node:stream/web';
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { JSONRPCMessage, RequestId } from '@modelcontextprotocol/sdk/types.js';
import type { Dispatcher } from 'undici';
import { limitResponse, LongAnswerError } from '../utils/network/response-text.ts';
import { TOOL_SILENCE_LIMIT_MS } from './types.ts';

const CUT_OFF = 'The connection broke before the server had answered. It may have done the work all the same.';

const GLOBAL_DISPATCHER = Symbol.for('undici.globalDispatcher.1');

/** `fetch` gives up on a server that is silent for five minutes, and takes other limits only by this way. */
const patiently: Pick<Dispatcher, 'dispatch'> = {
  dispatch(options, handler) {
    const { [GLOBAL_DISPATCHER]: dispatcher } = globalThis as unknown as Record<symbol, Dispatcher>;
    const limits = { headersTimeout: TOOL_SILENCE_LIMIT_MS, bodyTimeout: TOOL_SILENCE_LIMIT_MS };
    return dispatcher!.dispatch({ ...options, ...limits }, handler);
  },
};

const failureOf = (id: RequestId, message = CUT_OFF): JSONRPCMessage => ({
  jsonrpc: '2.0',
  id,
  error: { code: -32000, message },
});

function requestIdIn(init: RequestInit | undefined): RequestId | undefined {
  return init?.method === 'POST' ? (JSON.parse(String(init.body)) as { id?: RequestId }).id : undefined;
}

/** As `fetch`, for answers that take their time, though not for endless ones. */
const fetchPatiently = async (input: string | URL, init?: RequestInit): Promise<Response> =>
  limitResponse(await fetch(input, { ...init, dispatcher: patiently } as RequestInit));

/** In the older way: the answers to all requests come over one stream of events. */
export function createEventStreamTransport(url: string, headers?: Record<string, string>): SSEClientTransport {
  const transport = new SSEClientTransport(new URL(url), { requestInit: { headers }, fetch: fetchPatiently });
  // The library would open another one, which belongs to a new session: what was asked in this one gets no answer.
  transport.onerror = (error) => void (error instanceof SseError && transport.close());
  return transport;
}

/**
 * In today's way. When an answer's stream ends without the answer, since the server has gone or this machine
 * has slept, the library's own transport says nothing, and the call would wait until its time limit.
 */
export function createHttpTransport(url: string, headers?: Record<string, string>): StreamableHTTPClientTransport {
  /** The library asks for the rest of these answers itself. */
  const resumed = new Set<RequestId>();

  async function* endWithAnswer(stream: AsyncIterable<Uint8Array>, id: RequestId) {
    const decoder = new TextDecoder();
    let lineStart = '\n';
    let canResume = false;
    let reason: string | undefined;
    try {
      for await (const chunk of stream) {
        if (!canResume) {
          const text = lineStart + decoder.decode(chunk, { stream: true });
          canResume = /[\r\n]id:/.test(text);
          lineStart = text.slice(-3);
        }
        yield chunk;
      }
    } catch (error) {
      // Told below, behind what did arrive. The rest of an answer that is too long is not to be asked for.
      if (error instanceof LongAnswerError) reason = error.message;
    }
    if (canResume && !reason) resumed.add(id);
    // To a request that has its answer, a second one means nothing.
    else yield Buffer.from(`\n\ndata: ${JSON.stringify(failureOf(id, reason))}\n\n`);
  }

  const transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers },
    async fetch(input, init) {
      const response = await fetchPatiently(input, init);
      const isStream = response.ok && response.headers.get('content-type')?.startsWith('text/event-stream');
      const id = isStream ? requestIdIn(init) : undefined;
      if (id === undefined || !response.body) return response;
      const stream = ReadableStream.from(endWithAnswer(response.body, id));
      return new Response(stream as unknown as Response['body'], response);
    },
  });
  transport.onerror = ({ message }) => {
    if (!message.startsWith('Maximum reconnection attempts')) return;
    for (const id of resumed) transport.onmessage?.(failureOf(id));
    resumed.clear();
  };
  return transport;
}
