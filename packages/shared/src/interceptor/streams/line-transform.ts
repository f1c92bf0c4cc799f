/** Turns the lines of an event stream into the text that replaces them. */
export interface LineProcessor {
  /** A whole line without its line end and surrounding blanks. */
  line(line: string): string;
  /** The stream has ended; `rest` is the text after the last line end. */
  end(rest: string): string;
}

export function createLineTransform(processor: LineProcessor): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder();
  const encoder = new TextEncoder();
  let pieces: string[] = [];

  return new TransformStream({
    transform(bytes, controller) {
      const text = decoder.decode(bytes, { stream: true });
      const end = text.lastIndexOf('\n');
      if (end < 0) return void pieces.push(text);
      const lines = `${pieces.join('')}${text.slice(0, end)}`.split('\n');
      pieces = [text.slice(end + 1)];
      const output = lines.map((line) => processor.line(line.trim())).join('');
      if (output) controller.enqueue(encoder.encode(output));
    },
    flush(controller) {
      const output = processor.end(`${pieces.join('')}${decoder.decode()}`.trim());
      if (output) controller.enqueue(encoder.encode(output));
    },
  });
}

export const dataLine = (data: string): string => `data: ${data}\n\n`;

/** The lines of both OpenAI streams: an event is one data line, and every other line passes as it is. */
export function forDataLines(process: (data: string) => string): LineProcessor['line'] {
  return (line) => {
    if (line === '') return '';
    return line.startsWith('data: ') ? process(line.slice(6)) : `${line}\n`;
  };
}
