/** Sends the text through in pieces of so many bytes, as a network would cut it, and gives what comes out. */
export async function runStream(
  stream: TransformStream<Uint8Array, Uint8Array>,
  text: string,
  pieceSize = Infinity,
): Promise<string> {
  const bytes = new TextEncoder().encode(text);
  const size = Math.min(pieceSize, bytes.length);
  let sent = 0;
  // One at a time: Node takes a piece from a long queue by moving all others.
  const source = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (sent < bytes.length) controller.enqueue(bytes.slice(sent, (sent += size)));
      else controller.close();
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
