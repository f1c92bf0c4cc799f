/** The value of a field in a view's expression. */
export type ExpressionValue = string | number | boolean | null | readonly string[];
export type ExpressionContext = Readonly<Record<string, ExpressionValue>>;
type Evaluate = (context: ExpressionContext) => ExpressionValue;

/**
 * The sticky flag makes each match begin exactly where the last one ended, so an unknown character
 * is an error and is not skipped. Longer signs come first: otherwise `<=` would be read as `<`,
 * with a stray `=` behind it.
 */
const TOKEN =
  /\s*(?:(==|!=|<=|>=|<|>|&&|\|\||!|\(|\))|("(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*')|(-?\d+(?:\.\d+)?)|([A-Za-z_]\w*))/y;

type Token = { kind: 'sign' | 'text' | 'number' | 'word'; text: string };

/**
 * The keys are the operators as they appear in a token. Equality is strict, so 12 is not equal to
 * "12".
 */
const COMPARISONS: Record<string, (left: ExpressionValue, right: ExpressionValue) => boolean> = {
  '==': (left, right) => left === right,
  '!=': (left, right) => left !== right,
  '<': ordered((order) => order < 0),
  '<=': ordered((order) => order <= 0),
  '>': ordered((order) => order > 0),
  '>=': ordered((order) => order >= 0),
  // Only a list can contain something: `"a" in name` is false even if the name has that letter.
  in: (left, right) => Array.isArray(right) && right.includes(left as string),
};

const CONSTANTS: ReadonlyMap<string, ExpressionValue> = new Map([
  ['true', true],
  ['false', false],
  ['null', null],
]);

/**
 * Turns a condition such as `hasUnread == true && !("done" in labels)` into a test. Views are data that people and
 * agents write, so nothing of them ever runs as code. Throws for a text that is no condition over the given fields.
 */
export function compileExpression(text: string, fields: ReadonlySet<string>): (context: ExpressionContext) => boolean {
  // The whole text is parsed here, so mistakes surface once, before any session is tested.
  const parser = new Parser(tokenize(text), fields);
  const evaluate = parser.parse();
  // A bare field counts by JavaScript's truthiness: 0, null and "" are off, but an empty list is
  // on.
  return (context) => Boolean(evaluate(context));
}

function tokenize(text: string): Token[] {
  const tokens: Token[] = [];
  // `TOKEN` skips spaces only in front of a token, so trailing ones would be reported as
  // unexpected.
  const source = text.trimEnd();
  // The expression is shared between calls and keeps its position, which after a successful run is
  // the end of the previous text.
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < source.length) {
    // Kept for the message, since a failed match sets `lastIndex` back to 0.
    const at = TOKEN.lastIndex;
    const match = TOKEN.exec(source);
    if (!match) throw new Error(`Unexpected "${source.slice(at, at + 10).trim()}" in a view's expression`);
    const [, sign, quoted, number, word] = match;
    // The groups hold raw text, so `0` and `""` pass these checks: the one is the string "0", the
    // other still has its quotes.
    if (sign) tokens.push({ kind: 'sign', text: sign });
    else if (quoted) tokens.push({ kind: 'text', text: quoted.slice(1, -1).replace(/\\(.)/g, '$1') });
    else if (number) tokens.push({ kind: 'number', text: number });
    else tokens.push({ kind: 'word', text: word! });
  }
  return tokens;
}

/** "||" binds weakest, then "&&", "!", comparisons. */
class Parser {
  readonly #tokens: Token[];
  readonly #fields: ReadonlySet<string>;
  /**
   * Index of the next unread token; it only moves forward.
   */
  #position = 0;

  constructor(tokens: Token[], fields: ReadonlySet<string>) {
    this.#tokens = tokens;
    this.#fields = fields;
  }

  parse(): Evaluate {
    const evaluate = this.#parseOr();
    // Without this, `true true` would pass as `true`.
    if (this.#position < this.#tokens.length) this.#fail();
    return evaluate;
  }

  #parseOr(): Evaluate {
    const parts = [this.#parseAnd()];
    while (this.#take('||')) parts.push(this.#parseAnd());
    return parts.length === 1 ? parts[0]! : (context) => parts.some((part) => part(context));
  }

  #parseAnd(): Evaluate {
    const parts = [this.#parseNot()];
    while (this.#take('&&')) parts.push(this.#parseNot());
    return parts.length === 1 ? parts[0]! : (context) => parts.every((part) => part(context));
  }

  /**
   * Negation covers the whole comparison after it: `!messageCount == 5` means `!(messageCount ==
   * 5)`, which is true for 12.
   */
  #parseNot(): Evaluate {
    if (!this.#take('!')) return this.#parseComparison();
    const negated = this.#parseNot();
    return (context) => !negated(context);
  }

  #parseComparison(): Evaluate {
    const left = this.#parseOperand();
    const next = this.#tokens[this.#position];
    // A quoted "==" is a value, not an operator, and `hasOwn` keeps out inherited names such as
    // `constructor`. Just one comparison is read, so `1 < 2 < 3` leaves a rest that `parse`
    // rejects.
    if (!next || next.kind === 'text' || !Object.hasOwn(COMPARISONS, next.text)) return left;
    this.#position++;
    const compare = COMPARISONS[next.text]!;
    const right = this.#parseOperand();
    return (context) => compare(left(context), right(context));
  }

  #parseOperand(): Evaluate {
    if (this.#take('(')) {
      const inner = this.#parseOr();
      if (!this.#take(')')) this.#fail();
      return inner;
    }
    const token = this.#tokens[this.#position++];
    if (token?.kind === 'text') return () => token.text;
    if (token?.kind === 'number') return () => Number(token.text);
    if (token?.kind !== 'word') return this.#fail();
    const constant = CONSTANTS.get(token.text);
    // Compared with undefined because false and null are constants as well.
    if (constant !== undefined) return () => constant;
    if (!this.#fields.has(token.text)) throw new Error(`Unknown field "${token.text}" in a view's expression`);
    return (context) => context[token.text] ?? null;
  }

  #take(sign: string): boolean {
    const token = this.#tokens[this.#position];
    if (token?.kind !== 'sign' || token.text !== sign) return false;
    this.#position++;
    return true;
  }

  #fail(): never {
    throw new Error("Incomplete or misplaced part in a view's expression");
  }
}

/** Only numbers among themselves and texts among themselves have an order. */
function ordered(test: (order: number) => boolean) {
  return (left: ExpressionValue, right: ExpressionValue): boolean => {
    if (typeof left === 'number' && typeof right === 'number') return test(left - right);
    // Texts are ordered by character code, not as numbers: "10" < "9" gives -1, so `<` holds.
    if (typeof left === 'string' && typeof right === 'string') return test(left < right ? -1 : Number(left > right));
    return false;
  };
}
