/*
 * Turns a Word document into Markdown-like text: headers, body, footers, then notes and comments.
 * The relations of the main part lead to the other parts, and each part with text goes through the
 * same inner reader. Styles and numbering are loaded first, because the paragraph rule asks them
 * for headings and list numbers. Marks in the body and the notes at the end are built by the same
 * function, so they match.
 */
import type { Archive } from './archive.ts';
import { find, textsOf, toParagraph, toText } from './blocks.ts';
import { describe, drawingRules, drop, TEXT_IN } from './drawing.ts';
import { Numbering, readStyles } from './numbering.ts';
import { attributeOf, foldXml, valuesOf, type XmlElement, type XmlRule, type XmlRules } from './xml.ts';

/** Notes and comments stand below the text, which only marks their places. */
const markOf =
  (kind: string): XmlRule =>
  (element) =>
    `[^${kind}${attributeOf(element, 'id')}]`;
const toNote =
  (kind: string): XmlRule =>
  (element) => {
    const text = toText(element.children).trim();
    const author = attributeOf(element, 'author');
    return text && `\n${markOf(kind)(element) as string}: ${author ? `Comment by ${author}: ` : ''}${text}\n`;
  };
/**
 * Type of relation, name of the element and prefix of the mark. The prefixes keep equal ids apart:
 * id 3 is "[^3]" as a footnote, "[^end3]" as an endnote and "[^comment3]" as a comment.
 */
const NOTES = [
  ['footnotes', 'footnote', ''],
  ['endnotes', 'endnote', 'end'],
  ['comments', 'comment', 'comment'],
] as const;

/**
 * The first of several equal texts keeps its place, so a header that is the same on first and
 * other pages appears once.
 */
const unique = (texts: string[]) => [...new Set(texts.filter(Boolean))];

export function readWord(archive: Archive): string {
  const main = archive.mainPart ?? 'word/document.xml';
  const parts = [...archive.relationsOf(main).values()];
  const partOf = (wanted: string) => archive.read(parts.find(({ type }) => type === wanted)?.target ?? '');
  const styles = readStyles(partOf('styles'));
  const numbering = new Numbering(partOf('numbering'));

  const valueOf = (element: XmlElement, name: string) => {
    const setting = find(element, name);
    return setting && attributeOf(setting, 'val');
  };
  const readParagraph: XmlRule = (element) => {
    const style = styles.get(valueOf(element, 'pStyle') ?? '') ?? {};
    // What the paragraph itself says goes before its style. Since ?? is used, even an id of "0"
    // overrides the list of the style.
    const listId = valueOf(element, 'numId') ?? style.listId;
    const level = Number(valueOf(element, 'ilvl') ?? style.listLevel ?? 0);
    const isEmpty = !textsOf(element).trim();
    // An empty paragraph doesn't ask for a number, so it takes none away from the next item.
    const number = isEmpty || !listId ? undefined : numbering.next(listId, level);
    if (style.heading)
      return toParagraph(element, `\n${'#'.repeat(Math.min(style.heading, 6))} ${number ? `${number} ` : ''}`);
    // Two spaces per level, at most 16: an item of level 2 starts with four.
    return toParagraph(element, number === undefined ? '\n' : `${'  '.repeat(Math.min(level, 8))}${number} `);
  };
  // Ids of relations hold only within their own part, so links are looked up in the relations of
  // the part being read. Rules of the caller come last and win over the common ones.
  const read = (part: string, rules: XmlRules = {}): string => {
    const relations = archive.relationsOf(part);
    const toLink: XmlRule = (element) => {
      const target = valuesOf(element)
        .map((value) => relations.get(value)?.target)
        .find(Boolean);
      const text = textsOf(element);
      // Without a target, without words or with words equal to the target, the link is only its
      // children.
      return target && text && target !== text ? `[${text}](${target})` : element.children;
    };
    const all: XmlRules = {
      ...drawingRules(archive, part),
      p: readParagraph,
      hyperlink: toLink,
      docPr: describe,
      cNvPr: drop,
      sectPr: drop,
      footnoteReference: markOf(''),
      endnoteReference: markOf('end'),
      commentReference: markOf('comment'),
      ...rules,
    };
    return toText(foldXml(archive.read(part), all, TEXT_IN)).trim();
  };
  const readAll = (wanted: string, title: string) =>
    unique(parts.filter(({ type }) => type === wanted).map(({ target }) => read(target))).map(
      (text) => `${title}: ${text}`,
    );
  const notes = NOTES.flatMap(([kind, element, mark]) =>
    parts.filter(({ type }) => type === kind).map(({ target }) => read(target, { [element]: toNote(mark) })),
  );
  const text = read(main);
  return unique([...readAll('header', 'Header'), text, ...readAll('footer', 'Footer'), ...notes]).join('\n\n');
}
