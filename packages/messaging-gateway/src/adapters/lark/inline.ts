type Style = 'bold' | 'italic' | 'lineThrough';

export type InlineElement =
  | { tag: 'text'; text: string; style?: Style[] }
  | { tag: 'a'; text: string; href: string; style?: Style[] };

type InlineToken =
  | { type: 'text' | 'code'; value: string }
  | { type: 'link'; value: string; href: string }
  | { type: 'toggle'; style: Style };

const STYLES: Style[] = ['bold', 'italic', 'lineThrough'];
const LINK = /\[([^\]]{1,1000})\]\((https?:[^\s)]+)\)/y;
/** The underscores in an address are no marks, but those behind it are. */
const ADDRESS = /https?:\/\/(?:(?![*\\])[!-~])*[a-z\d/]/iy;
const CODE = /`([^`]+)`/y;
/** An underscore inside a word closes nothing, or `file_name_here` would lose both of its own. */
const CLOSING_MARKERS = { '*': /[^ \n]\*/, _: /[^ \n_]_(?![\p{L}\p{N}_])/u };

const isSolid = (character?: string) => character !== undefined && character !== ' ' && character !== '\n';

function matchAt(pattern: RegExp, text: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(text);
}

function togglesItalic(text: string, position: number, isOpen: boolean): boolean {
  const marker = text[position];
  if ((marker !== '*' && marker !== '_') || text[position + 1] === marker) return false;
  const isInWord = marker === '_' && /[\p{L}\p{N}]/u.test(text[position + (isOpen ? 1 : -1)] ?? '');
  if (isOpen) return !isInWord && isSolid(text[position - 1]);
  return !isInWord && isSolid(text[position + 1]) && CLOSING_MARKERS[marker].test(text.slice(position + 1));
}

/** The token that begins at a position, and how many characters it takes. */
function readToken(text: string, position: number, isItalic: boolean): [InlineToken, number] {
  const pair = text.slice(position, position + 2);
  // A backslash in front of a folder's name stays, or a question would name another path than the agent meant.
  if (/^\\[!-/:-@[-`{-~]/.test(pair)) return [{ type: 'text', value: pair[1]! }, 2];
  const link = matchAt(LINK, text, position);
  if (link) return [{ type: 'link', value: link[1]!, href: link[2]! }, link[0].length];
  const address = matchAt(ADDRESS, text, position)?.[0];
  if (address) return [{ type: 'text', value: address }, address.length];
  if (pair === '**') return [{ type: 'toggle', style: 'bold' }, 2];
  if (pair === '~~') return [{ type: 'toggle', style: 'lineThrough' }, 2];
  if (togglesItalic(text, position, isItalic)) return [{ type: 'toggle', style: 'italic' }, 1];
  const code = matchAt(CODE, text, position);
  if (code) return [{ type: 'code', value: code[1]! }, code[0].length];
  return [{ type: 'text', value: pair[0]! }, 1];
}

/** One paragraph as runs and links; never empty. Posts have no inline code, so it is shown in bold. */
export function parseInline(paragraph: string): InlineElement[] {
  const elements: InlineElement[] = [];
  const open = new Set<Style>();
  for (let position = 0; position < paragraph.length;) {
    const [token, length] = readToken(paragraph, position, open.has('italic'));
    position += length;
    if (token.type === 'toggle') {
      if (!open.delete(token.style)) open.add(token.style);
      continue;
    }
    const style = STYLES.filter((name) => open.has(name) || (name === 'bold' && token.type === 'code'));
    const styled = style.length > 0 ? { style } : {};
    const last = elements.at(-1);
    if (token.type === 'link') elements.push({ tag: 'a', text: token.value, href: token.href, ...styled });
    else if (last?.tag === 'text' && (last.style ?? []).join() === style.join()) last.text += token.value;
    else elements.push({ tag: 'text', text: token.value, ...styled });
  }
  return elements.length > 0 ? elements : [{ tag: 'text', text: '' }];
}
