import type { JSONContent, MarkdownToken } from '@tiptap/core';
import { Paragraph } from '@tiptap/extension-paragraph';
import { Markdown, MarkdownManager } from '@tiptap/markdown';
import type { Node } from '@tiptap/pm/model';
import { StarterKit } from '@tiptap/starter-kit';
import { sizeOf } from '../markdown/chapters.ts';
import { normaliseInlineMath } from '../markdown/math/inline-math.ts';
import { isTooHardToParse } from '../markdown/parse-cost.ts';
import { SOURCE_BLOCK, SourceBlock } from './source-block.ts';

/**
 * What is typed in a browser is read back from its page, where the library would make a hard break of each line end that
 * somebody has wrapped the text with. In a page that is pasted they are blanks.
 */
const WrappedParagraph = Paragraph.extend({
  whitespace: 'pre',
  parseHTML: () => [{ tag: 'p', preserveWhitespace: false }],
});

export const EXTENSIONS = [
  StarterKit.configure({ paragraph: false, underline: false, link: { openOnClick: false, autolink: false } }),
  WrappedParagraph,
  SourceBlock,
  Markdown,
];

const DRAWN = new Set(
  'paragraph heading text strong em del codespan code blockquote list list_item hr link br space escape'.split(' '),
);

/** The editor draws all of its text at once. */
const MOST_TO_DRAW = 500_000;
/** Each mark of a paragraph is tried against the others; with more, the block is edited as its source. */
const MOST_MARKS = 400;
const MARK = /[*_~[\]<`]/g;

/**
 * In Chinese and Japanese the library finds no end of a mark beside punctuation or of an address, but marks in "10~20".
 * The editor would write them as the library has read them.
 */
const MISREAD: Partial<Record<string, RegExp>> = { text: /\*.*\*/s, del: /^~[^~]/, link: /^[^[<].*[^\0-\u007F]/ };

/** The library would add backslashes to its signs, and take those of its brackets away. */
const hasFormula = (text: string): boolean => text.includes('$$') || normaliseInlineMath(text) !== text;

function canDraw(token: MarkdownToken): boolean {
  const isWhole = token.type !== 'text' || !token.tokens;
  if (isWhole && MISREAD[token.type ?? '']?.test(token.raw ?? '')) return false;
  const isReference = token.type === 'link' && token.raw?.endsWith(']');
  if (!DRAWN.has(token.type ?? '') || token['task'] || isReference) return false;
  return [...(token.tokens ?? []), ...(token.items ?? [])].every(canDraw);
}

/**
 * In Markdown a blank or a stray bracket ends an address, and its rest would be read as text that the editor never
 * showed.
 */
function toAddress(href: string): string {
  if (/^(?:[^\s()<>\\]|\([^\s()<>\\]*\))*$/.test(href)) return href;
  const encode = (character: string) => `%${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`;
  return href.replaceAll(/\s/g, encodeURIComponent).replaceAll(/[()<>\\]/g, encode);
}

/** A fence within the code would end it. */
function toLongFence(node: JSONContent): JSONContent {
  const code = node.content?.map(({ text }) => text).join('') ?? '';
  const fences = code.match(/`{3,}/g);
  if (!fences) return node;
  const fence = '`'.repeat(Math.max(...fences.map(({ length }) => length)) + 1);
  const text = `${fence}${node.attrs?.['language'] ?? ''}\n${code}\n${fence}`;
  return { type: SOURCE_BLOCK, content: [{ type: 'text', text }] };
}

const INDENTS: Partial<Record<string, string>> = { bulletList: '  ', orderedList: '   ' };

/** The lines of an item that somebody has wrapped stand below its first word. */
function withIndents(list: JSONContent, indent: string): JSONContent {
  const indentText = (node: JSONContent) =>
    node.text ? { ...node, text: node.text.replaceAll(/\n */g, `\n${indent}`) } : node;
  const indentItem = (item: JSONContent): JSONContent => {
    const [first, ...others] = item.content ?? [];
    return first ? { ...item, content: [{ ...first, content: first.content?.map(indentText) }, ...others] } : item;
  };
  return { ...list, content: list.content?.map(indentItem) };
}

/** For the library's writer, which escapes neither addresses nor code. */
const toContent = (node: Node): JSONContent =>
  JSON.parse(
    JSON.stringify(node, (key, value) => {
      if (key === 'href' && typeof value === 'string') return toAddress(value);
      const indent = INDENTS[value?.type];
      if (indent) return withIndents(value, indent);
      return value?.type === 'codeBlock' ? toLongFence(value) : value;
    }),
  );

interface Block {
  source: string;
  /** The white space between the block before and this one. */
  gap: string;
  content: JSONContent;
}

/**
 * A text on its way through the editor. Writing a whole document anew would change what nobody touched, so each block
 * keeps its source; the editor leaves untouched nodes the same objects, and only the others are written.
 */
export class MarkdownDocument {
  readonly #manager = new MarkdownManager({ extensions: EXTENSIONS });
  readonly #blocks: Block[] = [];
  readonly #indexOf = new WeakMap<Node, number>();
  readonly #lineEnd: string;
  readonly #ending: string;

  constructor(original: string) {
    this.#lineEnd = original.includes('\r\n') ? '\r\n' : '\n';
    const text = original.replaceAll('\r\n', '\n');
    let position = 0;
    const take = (end: number, isDrawn: boolean) => {
      const piece = text.slice(position, end).trimEnd();
      if (!piece) return;
      const gap = /^\s*\n/.exec(piece)?.[0] ?? '';
      const source = piece.slice(gap.length);
      this.#blocks.push({ gap, source, content: this.#read(source, isDrawn) });
      position += piece.length;
    };
    for (const token of this.#lex(text)) {
      const raw = token.raw.trim();
      const start = text.indexOf(raw, position);
      if (!raw || start === -1) continue;
      // The lexer drops some things, such as a link's second definition.
      take(start, false);
      take(start + raw.length, canDraw(token) && !hasFormula(raw));
    }
    take(text.length, false);
    this.#ending = this.#blocks.length > 0 ? text.slice(position) : '\n';
  }

  get content(): JSONContent {
    const blocks = this.#blocks.map(({ content }) => content);
    return { type: 'doc', content: blocks.length > 0 ? blocks : [{ type: 'paragraph' }] };
  }

  /** Takes the nodes that the editor made of `content`. */
  adopt(doc: Node): void {
    for (const [index, node] of doc.children.slice(0, this.#blocks.length).entries()) this.#indexOf.set(node, index);
  }

  write(doc: Node): string {
    let text = '';
    let previous: number | undefined;
    for (const node of doc.children) {
      const index = this.#indexOf.get(node);
      const kept = index === undefined ? undefined : this.#blocks[index];
      const source = kept?.source ?? this.#manager.serialize({ type: 'doc', content: [toContent(node)] }).trimEnd();
      if (!source) continue;
      if (!text) text = this.#blocks[0]?.gap ?? '';
      else text += kept && previous !== undefined && index === previous + 1 ? kept.gap : '\n\n';
      text += source;
      previous = index;
    }
    return (text && text + this.#ending).replaceAll('\n', this.#lineEnd);
  }

  #lex(text: string): (MarkdownToken & { raw: string })[] {
    if (isTooHardToParse(text) || sizeOf(text) > MOST_TO_DRAW) return [];
    const lexer = new this.#manager.instance.Lexer({ gfm: true });
    const blocks = lexer.blockTokens(text.replaceAll('\r', '\n'), lexer.tokens);
    for (const { src, tokens } of lexer.inlineQueue) {
      if ((src.match(MARK)?.length ?? 0) > MOST_MARKS) tokens.push({ type: 'unread', raw: src });
      else lexer.inlineTokens(src, tokens);
    }
    return blocks;
  }

  #read(source: string, isDrawn: boolean): JSONContent {
    const [node, ...more] = isDrawn ? (this.#manager.parse(source).content ?? []) : [];
    return node && more.length === 0 ? node : { type: SOURCE_BLOCK, content: [{ type: 'text', text: source }] };
  }
}
