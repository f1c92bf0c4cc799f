import { cutLabel, FILLER } from '../socket/button-layout.ts';
import type { InlineButton } from '../contract.ts';
import { parseInline, type InlineElement } from './inline.ts';

export const LARK_MAX_BUTTONS = 10;
const MAX_LABEL = 40;
/** Lark takes 30 KB as a post, and five times as much as plain text. */
const MAX_POST_BYTES = 28_000;
const CODE_BLOCK = /^ *(`{3,})([^`\n]*)\n([^]*?)(?:\n *)?\1`* *$/gm;

type PostElement = InlineElement | { tag: 'code_block'; language?: string; text: string };

interface LarkPost {
  en_us: { content: PostElement[][] };
}

export type LarkFormatted = { kind: 'text'; text: string } | { kind: 'post'; post: LarkPost };

/** What a button of a card hands back when it is pressed. */
export interface ButtonValue {
  buttonId: string;
  messageId: string;
  data?: string;
}

const isStyled = (element: PostElement) => element.tag !== 'text' || element.style !== undefined;

/** Lark sets rows close together, so an empty one stands between two paragraphs. */
function proseRows(prose: string): PostElement[][] {
  const paragraphs = prose.split(/\n{2,}/).filter((paragraph) => paragraph.trim());
  const rows = paragraphs.map((paragraph) => parseInline(paragraph.replace(/^\n|\n$/g, '')));
  return rows.flatMap((row, index) => (index > 0 ? [parseInline(''), row] : [row]));
}

export function formatForLarkPost(markdown: string): LarkFormatted {
  const text = markdown.replaceAll('\r\n', '\n');
  const content: PostElement[][] = [];
  let position = 0;
  for (const block of text.matchAll(CODE_BLOCK)) {
    const language = block[2]!.trim();
    content.push(...proseRows(text.slice(position, block.index)));
    content.push([{ tag: 'code_block', ...(language && { language }), text: block[3]! }]);
    position = block.index + block[0].length;
  }
  content.push(...proseRows(text.slice(position)));

  const isPost = content.flat().some(isStyled) && Buffer.byteLength(JSON.stringify(content)) <= MAX_POST_BYTES;
  return isPost ? { kind: 'post', post: { en_us: { content } } } : { kind: 'text', text };
}

/** In plain text Lark reads `<at user_id="all">` as a call to everybody. */
export const toLarkText = (text: string) => ({ text: text.replaceAll(/<(?=at\s)/gi, '<\u2060') });

export const wrapAsTrivialPost = (text: string): LarkPost => ({ en_us: { content: [[{ tag: 'text', text }]] } });

export function buildLarkCard(text: string, buttons: InlineButton[], { messageId }: { messageId: string }) {
  const buttonElements = buttons.slice(0, LARK_MAX_BUTTONS).map(({ id, label, data }, index) => ({
    tag: 'button',
    text: { tag: 'plain_text', content: cutLabel(label, MAX_LABEL) },
    type: index === 0 ? 'primary' : 'default',
    behaviors: [{ type: 'callback', value: { buttonId: id, messageId, data } satisfies ButtonValue }],
  }));
  return {
    schema: '2.0',
    config: { wide_screen_mode: true },
    body: { elements: [{ tag: 'div', text: { tag: 'plain_text', content: text } }, ...buttonElements] },
  };
}

export const buildClearedCard = (text: string) => buildLarkCard(text || FILLER, [], { messageId: '' });

/** In a group a bot hears only what mentions it, and Lark writes a mention as `@_user_1`. */
export const stripMentionPrefix = (text: string): string => text.replace(/^\s*@_user_\d+\s*/, '');
