/*
 * Turns the XML of an OpenDocument text or presentation into Markdown-like text. A table of rules,
 * keyed by element name, goes to foldXml, and the pieces that come back are joined as page frame,
 * body and notes. While folding, the rules share a list of notes and a count of slides. That count
 * decides whether styles.xml is read at all, so content.xml has to be folded first. The basic
 * rules, the text set and the annotation reader also serve the code for sheets.
 */
import type { Archive } from './archive.ts';
import { find, textsOf, toAside, toCell, toParagraph, toPicture, toRow, toTable, toText } from './blocks.ts';
import { drop } from './drawing.ts';
import { attributeOf, foldXml, type XmlElement, type XmlRule, type XmlRules } from './xml.ts';

export const TEXT_IN: ReadonlySet<string> = new Set([
  'p',
  'h',
  'span',
  'a',
  'creator',
  'desc',
  'page-number',
  'date',
  'time',
  'author-name',
  'bookmark-ref',
  'chapter',
  'content-control',
  'database-display',
  'drop-down',
  'expression',
  'file-name',
  'meta-field',
  'note-ref',
  'page-count',
  'placeholder',
  'reference-ref',
  'ruby-base',
  'ruby-text',
  'sequence',
  'sequence-ref',
  'subject',
  'text-input',
  'title',
  'user-defined',
  'user-field-get',
  'user-field-input',
  'variable-get',
  'variable-input',
  'variable-set',
]);
/** A sheet may fill up its last row with one empty cell that stands for thousands. */
const MOST_REPEATED = 50;

/**
 * A missing, zero or unreadable count becomes 1, and a large one is cut: "1024" gives 50.
 */
const countOf = (element: XmlElement, name: string) => Math.min(Number(attributeOf(element, name)) || 1, MOST_REPEATED);

export const BASIC_RULES: XmlRules = {
  tab: () => '\t',
  'line-break': () => '\n',
  s: (element) => ' '.repeat(countOf(element, 'c')),
  p: (element) => toParagraph(element),
  // Kept as an element instead of becoming text, so that readAnnotation can find the author by
  // name.
  creator: (element) => element,
  // The reading of a Japanese or Chinese word stands above it.
  'ruby-text': (element) => `(${textsOf(element)})`,
};

/**
 * Relies on BASIC_RULES having run on the children: the author is still an element there, while
 * paragraphs have become strings that begin with a line break. Without a creator the author is ''.
 */
export function readAnnotation(element: XmlElement): { author: string; text: string } {
  const creator = find(element, 'creator');
  // Beside its paragraphs stands its date.
  const text = element.children.filter((node) => typeof node !== 'string' || node.startsWith('\n'));
  return { author: creator ? textsOf(creator) : '', text: toText(text).trim() };
}

const titled =
  (title: string): XmlRule =>
  ({ children }) => {
    const text = toText(children).trim();
    return text && `\n${title}: ${text}\n`;
  };

/** Text documents and presentations of LibreOffice and others. */
export function readOpenDocument(archive: Archive): string {
  const notes: string[] = [];
  // The note is stored before its mark is returned, so both carry the same number: the first gives
  // "[^1]: …" in the list and "[^1]" in the text. Footnotes and comments share this one sequence.
  const toNote = (text: string) => {
    notes.push(`[^${notes.length + 1}]: ${text.trim()}`);
    return `[^${notes.length}]`;
  };
  let slides = 0;
  const rules: XmlRules = {
    'tracked-changes': drop,
    'note-citation': drop,
    forms: drop,
    ...BASIC_RULES,
    // Only a link with words, a target outside the document and a target that differs from its
    // words is written as Markdown. Otherwise the children pass through unchanged.
    a: (element) => {
      const [text, target] = [textsOf(element), attributeOf(element, 'href') ?? ''];
      return text && !target.startsWith('#') && target !== text ? `[${text}](${target})` : element.children;
    },
    // Markdown has six levels of heading, so an outline level of 8 still gets six signs.
    h: (element) => toParagraph(element, `\n${'#'.repeat(Math.min(countOf(element, 'outline-level'), 6))} `),
    'list-item': ({ children }) => `- ${toText(children).trim().replace(/\n+/g, '\n  ')}\n`,
    // The leading line break puts a nested list below the words of its item, whose rule then
    // indents it: "a\n- b" becomes "- a\n  - b".
    list: ({ children }) => `\n${toText(children)}`,
    'text-box': ({ children }) => toAside(children),
    image: (element) => {
      const part = attributeOf(element, 'href') ?? '';
      // A table of a presentation has one of itself beside it.
      return /^Pictures\/(?!TablePreview)/.test(part) ? toPicture(part) : undefined;
    },
    desc: (element) => textsOf(element) && `[Picture: ${textsOf(element)}]`,
    note: ({ children }) => toNote(toText(children)),
    annotation: (element) => {
      const { author, text } = readAnnotation(element);
      return toNote(`Comment${author ? ` by ${author}` : ''}: ${text}`);
    },
    'table-cell': (element) => toCell(element),
    'covered-table-cell': (element) =>
      toCell({ ...element, children: [] }, countOf(element, 'number-columns-repeated')),
    'table-row': (element) => toRow(element),
    table: toTable,
    notes: titled('Notes'),
    page: ({ children }) => `\n## Slide ${++slides}\n${toText(children)}`,
    header: titled('Header'),
    footer: titled('Footer'),
  };
  const read = (part: string) => toText(foldXml(archive.read(part), rules, TEXT_IN)).trim();
  const text = read('content.xml');
  // A presentation has there what its pages only stand for.
  const frame = slides > 0 ? '' : read('styles.xml');
  return [frame, text, notes.join('\n\n')].filter(Boolean).join('\n\n');
}
