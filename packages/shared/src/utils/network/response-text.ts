const MIB = 2 ** 20;
/** As much as a local server may send in one message. */
const LONGEST_ANSWER = 256 * MIB;
/** For tokens, lists of models and descriptions of a server. */
export const LONGEST_RECORD: number = 16 * MIB;

/** What a reader of events holds for each line beside its text: short ones took nine times their length. */
const LINE_COST = 64;

export class LongAnswerError extends Error {}

/** Tells after each piece what the reader of a stream of events holds of the event that has begun. */
function measureEvents(): (chunk: Uint8Array) => number {
  let size = 0;
  let before = '';
  return (chunk) => {
    const text = before + Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length).toString('latin1');
    before = text.slice(-2);
    const lines = text.match(/[\r\n]/g)?.length ?? 0;
    size = /\n\r?\n|\r\r/.test(text) ? 0 : size + chunk.length + lines * LINE_COST;
    return size;
  };
}

function measureWhole(): (chunk: Uint8Array) => number {
  let size = 0;
  return (chunk) => (size += chunk.length);
}

/**
 * The same response, which fails once it is longer than `maxBytes`: a server that answers without end would fill the
 * memory of whoever reads it whole. In a stream of events each event is read by itself.
 */
export function limitResponse(response: Response, maxBytes = LONGEST_ANSWER): Response {
  if (!response.body) return response;
  const isStream = response.headers.get('content-type')?.includes('text/event-stream');
  const measure = isStream ? measureEvents() : measureWhole();
  const count = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      if (measure(chunk) > maxBytes)
        throw new LongAnswerError(`The server's answer is longer than ${maxBytes / MIB} MB`);
      controller.enqueue(chunk);
    },
  });
  const limited = new Response(response.body.pipeThrough(count), response);
  return Object.defineProperty(limited, 'url', { value: response.url });
}

/** Reads an answer until it is longer than `maxLength`, so that an endless one can't fill the memory. */
export async function readResponseText(response: Response, maxLength: number): Promise<string> {
  let text = '';
  for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += chunk;
    if (text.length > maxLength) break;
  }
  return text;
}

/** `fetch` says only "fetch failed", and keeps what happened in the cause. */
export function describeFetchFailure(error: unknown): string {
  if (!(error instanceof Error)) return 'Unknown error';
  const cause = error.cause instanceof Error && error.cause.message;
  return cause ? `${error.message}: ${cause}` : error.message || 'Unknown error';
}
