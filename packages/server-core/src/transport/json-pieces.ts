/**
 * JSON of a hundred megabytes, read and written in pieces: in one go it would hold up every other client for as long as
 * it takes. Only the outer levels are walked here; what lies deeper is small and goes through the platform's own JSON.
 */
const WALKED_LEVELS = 3;

/** The value that `JSON.parse` gives for the joined pieces; fails where it fails. */
export async function parseJsonPieces(pieces: AsyncIterable<string>): Promise<unknown> {
  const input = new Input();
  const parser = parseDocument(input);
  let step = parser.next();
  for await (const piece of pieces) {
    input.append(piece);
    step = parser.next();
  }
  input.isComplete = true;
  while (!step.done) step = parser.next();
  return step.value;
}

/** Runs until it needs another piece, and goes on when it has come. */
type Parser<T> = Generator<void, T, void>;

class Input {
  text = '';
  position = 0;
  isComplete = false;

  append(piece: string): void {
    this.text = this.text.slice(this.position) + piece;
    this.position = 0;
  }

  take(end: number): string {
    const taken = this.text.slice(this.position, end);
    this.position = end;
    return taken;
  }
}

function* parseDocument(input: Input): Parser<unknown> {
  const value = yield* parseValue(input, 0);
  const rest = yield* peek(input);
  if (rest) throw unexpected(rest);
  return value;
}

function* parseValue(input: Input, level: number): Parser<unknown> {
  const first = yield* peek(input);
  if (level < WALKED_LEVELS && first === '[') return yield* parseList(input, level);
  if (level < WALKED_LEVELS && first === '{') return yield* parseRecord(input, level);
  if (first === '"' || first === '[' || first === '{') return JSON.parse(yield* takeNested(input));
  return JSON.parse(yield* takePlain(input));
}

function* parseList(input: Input, level: number): Parser<unknown[]> {
  const list: unknown[] = [];
  input.position += 1;
  if ((yield* peek(input)) === ']') {
    input.position += 1;
    return list;
  }
  do list.push(yield* parseValue(input, level + 1));
  while (yield* hasNext(input, ']'));
  return list;
}

function* parseRecord(input: Input, level: number): Parser<object> {
  const entries: [string, unknown][] = [];
  input.position += 1;
  if ((yield* peek(input)) === '}') {
    input.position += 1;
    return {};
  }
  do {
    const quote = yield* peek(input);
    if (quote !== '"') throw unexpected(quote);
    const key = JSON.parse(yield* takeNested(input)) as string;
    const colon = yield* peek(input);
    if (colon !== ':') throw unexpected(colon);
    input.position += 1;
    entries.push([key, yield* parseValue(input, level + 1)]);
  } while (yield* hasNext(input, '}'));
  // Makes "__proto__" a field like any other.
  return Object.fromEntries(entries);
}

function* hasNext(input: Input, close: string): Parser<boolean> {
  const mark = yield* peek(input);
  if (mark !== ',' && mark !== close) throw unexpected(mark);
  input.position += 1;
  return mark === ',';
}

/** The next character that is no blank, or the empty text at the end. */
function* peek(input: Input): Parser<string> {
  for (;;) {
    while (' \n\r\t'.includes(input.text.charAt(input.position)) && input.position < input.text.length) {
      input.position += 1;
    }
    if (input.position < input.text.length || input.isComplete) return input.text.charAt(input.position);
    yield;
  }
}

function* takePlain(input: Input): Parser<string> {
  let taken = '';
  for (;;) {
    let end = input.position;
    while (end < input.text.length && !',]} \n\r\t'.includes(input.text.charAt(end))) end += 1;
    const isWhole = end < input.text.length || input.isComplete;
    taken += input.take(end);
    if (isWhole) return taken;
    yield;
  }
}

/** A text, list or record as it stands, up to its own end. */
function* takeNested(input: Input): Parser<string> {
  const scan = { depth: 0, isInText: false, isEscaped: false };
  const parts: string[] = [];
  for (;;) {
    const end = findEnd(input.text, input.position, scan);
    parts.push(input.take(end === -1 ? input.text.length : end));
    if (end !== -1) return parts.join('');
    if (input.isComplete) throw unexpected('');
    yield;
  }
}

/** Where the value ends, or -1 when it goes on in the next piece; `scan` remembers how far it has come. */
function findEnd(text: string, start: number, scan: { depth: number; isInText: boolean; isEscaped: boolean }): number {
  let at = start;
  while (at < text.length) {
    if (scan.isInText) {
      const quote = text.indexOf('"', at);
      const stop = quote === -1 ? text.length : quote;
      let run = stop;
      while (run > at && text.charCodeAt(run - 1) === 0x5c) run -= 1;
      const isOdd = (stop - run) % 2 === 1;
      // The backslashes may have begun in the piece before.
      const isEscaped = run === at && scan.isEscaped ? !isOdd : isOdd;
      scan.isEscaped = quote === -1 && isEscaped;
      if (quote === -1) return -1;
      at = quote + 1;
      if (isEscaped) continue;
      scan.isInText = false;
    } else {
      const character = text.charCodeAt(at);
      at += 1;
      if (character === 0x22) {
        scan.isInText = true;
        continue;
      }
      if (character === 0x7b || character === 0x5b) scan.depth += 1;
      else if (character === 0x7d || character === 0x5d) scan.depth -= 1;
      else continue;
    }
    if (scan.depth === 0) return at;
  }
  return -1;
}

function unexpected(found: string): SyntaxError {
  return new SyntaxError(found ? `Unexpected "${found}" in JSON` : 'Unexpected end of JSON input');
}

/** What `JSON.stringify` gives, in fragments; fails where it fails. */
export function* jsonFragments(value: unknown, level = 0): Generator<string> {
  const isWalked = typeof value === 'object' && value !== null && level < WALKED_LEVELS && !('toJSON' in value);
  if (!isWalked) {
    yield JSON.stringify(value) ?? 'null';
  } else if (Array.isArray(value)) {
    yield '[';
    for (let index = 0; index < value.length; index++) {
      if (index > 0) yield ',';
      yield* jsonFragments(value[index], level + 1);
    }
    yield ']';
  } else {
    let mark = '{';
    for (const [key, field] of Object.entries(value)) {
      if (field === undefined || typeof field === 'function' || typeof field === 'symbol') continue;
      yield `${mark}${JSON.stringify(key)}:`;
      yield* jsonFragments(field, level + 1);
      mark = ',';
    }
    yield mark === '{' ? '{}' : '}';
  }
}
