import type { Link, Nodes, Parents, Root } from 'mdast';
import { attention } from 'micromark-core-commonmark';
import type { Code, Construct, Extension } from 'micromark-util-types';

/** Kana, Han and Hangul, and the punctuation that brings its own space. */
const isWide = (code: Code): boolean =>
  code !== null &&
  ((code > 0x3000 && code <= 0x30ff) ||
    (code >= 0x3400 && code <= 0x9fff) ||
    (code >= 0xac00 && code <= 0xd7af) ||
    (code >= 0xf900 && code <= 0xfaff) ||
    (code > 0xff00 && code <= 0xffef));
const isBlank = (code: Code): boolean => code === null || code <= 32 || code === 0x3000;

/** To Markdown, marks between punctuation and a letter are none, as if a blank had to stand outside of them. */
const emphasis: Construct = {
  ...attention,
  name: 'emphasisWithoutBlanks',
  tokenize(effects, ok, nok) {
    const { previous } = this;
    const judge = (next: Code) => {
      const token = this.events.at(-1)![1];
      if (isWide(previous) || isWide(next)) {
        if (!isBlank(next)) token._open = true;
        if (!isBlank(previous)) token._close = true;
      }
      return ok(next);
    };
    return attention.tokenize.call(this, effects, judge, nok);
  },
};

/** A "’" can also be an apostrophe in it. */
const END_OF_ADDRESS = /[、。，；：！？…（）【】《》〈〉「」『』“”‘]|’(?!\p{Script=Latin})/u;
/** Each brings the rest of its sentence to the parser again. */
const MOST_ADDRESSES = 3;

interface Processor {
  data(): { micromarkExtensions?: Extension[] };
  parse(text: string): Root;
}

/** An address that stands for itself ends only at a blank, and would take the rest of the sentence along. */
function cutAddress(link: Link, next: Nodes | undefined, read: (text: string) => Nodes[]): Nodes[] {
  const [words] = link.children;
  if (words?.type !== 'text' || !/^(?:https?:|www\.)/i.test(words.value)) return [link];
  const end = words.value.search(END_OF_ADDRESS);
  const isInBrackets = link.position?.start.offset !== words.position?.start.offset;
  if (end <= 0 || isInBrackets || !link.url.endsWith(words.value)) return [link];
  const rest = words.value.slice(end);
  const own = { ...words, value: words.value.slice(0, end) };
  // Marks at its end are not taken for a part of the address.
  const [marks = ''] = (next?.type === 'text' && /^[*~`]+/.exec(next.value)) || [];
  if (next?.type === 'text') next.value = next.value.slice(marks.length);
  return [{ ...link, url: link.url.slice(0, -rest.length), children: [own] }, ...read(rest + marks)];
}

function cutAddresses(parent: Parents, processor: Processor, left = MOST_ADDRESSES): void {
  const read = (text: string): Nodes[] => {
    const [block] = left > 0 ? processor.parse(text).children : [];
    if (block?.type !== 'paragraph') return [{ type: 'text', value: text }];
    cutAddresses(block, processor, left - 1);
    return block.children;
  };
  const children: Nodes[] = parent.children;
  for (const child of children) if ('children' in child) cutAddresses(child, processor, left);
  parent.children = children.flatMap((child, index) =>
    child.type === 'link' ? cutAddress(child, children[index + 1], read) : [child],
  ) as typeof parent.children;
}

/** A plugin for Chinese and Japanese, which have no blanks between words, where Markdown looks for them. */
export function readWithoutBlanks(this: unknown): (root: Root) => void {
  const processor = this as Processor;
  (processor.data().micromarkExtensions ??= []).push({ text: { 42: emphasis } });
  return (root) => cutAddresses(root, processor);
}
