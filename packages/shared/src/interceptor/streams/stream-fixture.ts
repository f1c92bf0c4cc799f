/** Sends the text through in pieces of so many bytes, as a network would cut it, and gives what comes out. */
export async function runStream(
  stream: TransformStream<Uint8Array, Uint8Array>,
  text: string,
  pieceSize = Infinity,
): Promise<string> {
  const bytes = new TextEncoder().encode(text);
  const size = Math.min(pieceSize, bytes.length);
  const source = new ReadableStream<Uint8Array>({
    start(controller) {
      for (let start = 0; start < bytes.length; start += size) controller.enqueue(bytes.slice(start, start + size));
      controller.close();
    },
  });
  return new Response(source.pipeThrough(stream)).text();
}

export const dataLines = (...events: unknown[]): string =>
  events.map((event) => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`).join('');

export const readData = (text: string): unknown[] =>
  text
    .split('\n')
    .filter((line) => line.startsWith('data: '))
    .map((line) => (line === 'data: [DONE]' ? '[DONE]' : (JSON.parse(line.slice(6)) as unknown)));
