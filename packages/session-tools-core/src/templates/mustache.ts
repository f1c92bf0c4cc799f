// The templates of sources rely on where this differs from full Mustache: dotted names fall through to outer contexts,
// a plain true value is not pushed, and a malformed tag is never an error.

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!);

export const isTruthy = (value: unknown): boolean => (Array.isArray(value) ? value.length > 0 : Boolean(value));

const hasMembers = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

function toText(value: unknown): string {
  if (Array.isArray(value)) return value.map(toText).join(',');
  return hasMembers(value) ? JSON.stringify(value) : String(value ?? '');
}

const member = (value: unknown, name: string) =>
  hasMembers(value) && Object.hasOwn(value, name) ? value[name] : undefined;

/** The top of the stack is its last entry. */
export function resolve(key: string, contextStack: readonly unknown[]): unknown {
  if (key === '.') return contextStack.at(-1);
  const parts = key.split('.');
  for (const context of contextStack.toReversed()) {
    const value = parts.reduce(member, context);
    if (value !== undefined) return value;
  }
  return undefined;
}

const closingTag = (key: string) => `{{/${key}}}`;

/** Where the closing tag of a section begins; -1 when it has none. */
export function findMatchingEnd(template: string, startPos: number, key: string): number {
  const [opening, closing] = [`{{#${key}}}`, closingTag(key)];
  let depth = 1;
  let position = startPos;
  for (;;) {
    const end = template.indexOf(closing, position);
    if (end < 0) return -1;
    const nested = template.indexOf(opening, position);
    const isNested = nested >= 0 && nested < end;
    depth += isNested ? 1 : -1;
    if (depth === 0) return end;
    position = isNested ? nested + opening.length : end + closing.length;
  }
}

/** More than anybody reads or a preview shows. */
const MOST_TEXT = 10_000_000;

/**
 * An item without a list takes the one around it, so that a few levels of sections would repeat a short list for hours.
 */
class Room {
  #left = MOST_TEXT;

  take(length: number): void {
    this.#left -= length;
    if (this.#left >= 0) return;
    throw new Error(
      'The result would be too long. A section whose name an item lacks repeats the list around it: give such items an empty list.',
    );
  }
}

interface Section {
  body: string;
  value: unknown;
  isInverted: boolean;
}

function renderSection({ body, value, isInverted }: Section, stack: readonly unknown[], room: Room): string {
  if (isTruthy(value) === isInverted) return '';
  if (isInverted || !hasMembers(value)) return renderWithStack(body, stack, room);
  const contexts = Array.isArray(value) ? value : [value];
  return contexts.map((context) => renderWithStack(body, [...stack, context], room)).join('');
}

/** What the tag at `start` gives, and where the template goes on. */
function renderTag(template: string, start: number, stack: readonly unknown[], room: Room) {
  const isRaw = template.startsWith('{{{', start);
  const [open, close] = isRaw ? ['{{{', '}}}'] : ['{{', '}}'];
  const inside = start + open.length;
  const end = template.indexOf(close, inside);
  if (end < 0) return { text: open, next: inside };

  const tag = template.slice(inside, end).trim();
  const next = end + close.length;
  if (isRaw) return { text: toText(resolve(tag, stack)), next };
  const sign = tag[0];
  if (sign === '/' || sign === '!') return { text: '', next };
  if (sign !== '#' && sign !== '^') return { text: escapeHtml(toText(resolve(tag, stack))), next };

  const key = tag.slice(1).trim();
  const bodyEnd = findMatchingEnd(template, next, key);
  if (bodyEnd < 0) return { text: '', next };
  const section = { body: template.slice(next, bodyEnd), value: resolve(key, stack), isInverted: sign === '^' };
  const text = renderSection(section, stack, room);
  return { text, next: bodyEnd + closingTag(key).length };
}

export function renderWithStack(template: string, contextStack: readonly unknown[], room = new Room()): string {
  room.take(template.length + 1);
  let output = '';
  let position = 0;
  for (let start = template.indexOf('{{'); start >= 0; start = template.indexOf('{{', position)) {
    const { text, next } = renderTag(template, start, contextStack, room);
    room.take(text.length);
    output += template.slice(position, start) + text;
    position = next;
  }
  return output + template.slice(position);
}

export const renderMustache = (template: string, data: unknown): string => renderWithStack(template, [data]);
