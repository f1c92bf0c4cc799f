/*
 * Turns the markup of Word and slide files into text by a table that gives each element name a
 * rule. The shared table leaves out tab stops, recorded property changes and deleted or moved
 * text, and shapes paragraphs, cells, rows and tables. drawingRules adds rules bound to one part,
 * since the ids in a drawing mean something only through that part's relations. Those rules lead
 * on to charts, diagrams and pictures.
 */
import type { Archive } from './archive.ts';
import {
  find,
  textsOf,
  toAside,
  toCell,
  toMarkdownTable,
  toParagraph,
  toPicture,
  toRow,
  toTable,
  toText,
} from './blocks.ts';
import { SIGN_RULES } from './symbols.ts';
import { attributeOf, foldXml, valuesOf, type XmlElement, type XmlNode, type XmlRule, type XmlRules } from './xml.ts';

export const drop: XmlRule = () => undefined;
const keep: XmlRule = (element) => element;
export const TEXT_IN: ReadonlySet<string> = new Set(['t', 'v', 'text', 'instrText']);

/**
 * A missing element, a missing attribute and a value that is no number all give 0, so a caller
 * with another default adds it with ||.
 */
const numberOf = (element: XmlElement | undefined, name: string) =>
  Number((element && attributeOf(element, name)) ?? 0) || 0;

/**
 * An aside among the direct children counts by its name alone, even when its text is blank.
 */
const hasText = (nodes: readonly XmlNode[]) =>
  toText(nodes).trim() !== '' || nodes.some((node) => typeof node !== 'string' && node.name === 'aside');

/** A drawing is there twice, for newer and older programs. */
const chooseAlternative: XmlRule = ({ children }) => {
  // The first alternative with text wins. If none has any, the first is taken all the same. Choice
  // and Fallback are kept as elements by their rules, or they could not be told apart here.
  const choices = children.filter((node) => typeof node !== 'string');
  return (choices.find((choice) => hasText(choice.children)) ?? choices[0])?.children ?? [];
};

/** Words and slides share most of their elements, down to their names. */
const OFFICE_RULES: XmlRules = {
  ...SIGN_RULES,
  tabs: drop,
  tabLst: drop,
  pPrChange: drop,
  tblPrChange: drop,
  tcPrChange: drop,
  del: drop,
  moveFrom: drop,
  tab: () => '\t',
  br: () => '\n',
  cr: () => '\n',
  noBreakHyphen: () => '-',
  Choice: keep,
  Fallback: keep,
  AlternateContent: chooseAlternative,
  txbxContent: ({ children }) => toAside(children),
  p: (element) => toParagraph(element),
  // Without a gridSpan the number is 0, and a cell takes one column; a gridSpan of 3 makes it
  // three.
  tc: (element) => toCell(element, numberOf(find(element, 'gridSpan'), 'val') || 1),
  tr: (element) => toRow(element, numberOf(find(element, 'gridBefore'), 'val')),
  tbl: (element) => toTable(element),
};

export const describe: XmlRule = (element) => {
  const words = attributeOf(element, 'descr')?.trim();
  return words && toAside([`\n[Picture: ${words}]\n`]);
};

/** The rows of a chart: what it counts, then one line for each of its series. */
function readChart(xml: string): string {
  // Filled by the rule for ser while foldXml runs, so it can be read only after that call.
  const series: string[][] = [];
  // Keeps the element under its own name, for the rule for ser looks up cat, val and the others by
  // it.
  const points = (element: XmlElement) => ({ ...element, children: [...element.children] });
  const rest = foldXml(
    xml,
    {
      ...OFFICE_RULES,
      f: drop,
      formatCode: drop,
      // The line break is where linesOf later splits: points 3 and 5 become "3\n5\n", then two
      // cells.
      pt: (element) => `${textsOf(element)}\n`,
      tx: (element) => points(element),
      cat: points,
      val: points,
      xVal: points,
      yVal: points,
      bubbleSize: points,
      title: (element) => find(element, 'tx')?.children ?? [],
      ser: (element) => {
        const linesOf = (...names: string[]) =>
          names
            .flatMap((name) => textsOf(find(element, name) ?? { ...element, children: [] }).split('\n'))
            .filter(Boolean);
        const heads = linesOf('cat', 'xVal');
        // Headings come from the first series alone, with an empty cell above the names.
        // Categories Jan and Feb with a series Sales of 3 and 5 give the rows ['', 'Jan', 'Feb']
        // and ['Sales', '3', '5'].
        if (heads.length > 0 && series.length === 0) series.push(['', ...heads]);
        series.push([linesOf('tx').join(' '), ...linesOf('val', 'yVal')]);
        // The series now stands in the table; returning it too would repeat its text in rest.
        return undefined;
      },
    },
    TEXT_IN,
  );
  return `${toText(rest)}\n${toMarkdownTable(series)}\n`;
}

/** Charts and diagrams lie in parts of their own. */
export function drawingRules(archive: Archive, part: string): XmlRules {
  const relations = archive.relationsOf(part);
  const readOther = (element: XmlElement) => {
    const ids = valuesOf(element).map((value) => relations.get(value));
    const other = ids.find((relation) => relation?.type === 'chart' || relation?.type === 'diagramData');
    const xml = other && archive.read(other.target);
    if (!xml) return undefined;
    // Both are read with the shared rules, not those bound to a part, so references inside a chart
    // or diagram are not followed further.
    return toAside([other.type === 'chart' ? readChart(xml) : toText(foldXml(xml, OFFICE_RULES, TEXT_IN))]);
  };
  const readPicture: XmlRule = (element) => {
    const picture = valuesOf(element).flatMap((value) => relations.get(value) ?? []);
    return picture.filter(({ type }) => type === 'image').map(({ target }) => toPicture(target));
  };
  return { ...OFFICE_RULES, chart: readOther, relIds: readOther, blip: readPicture, imagedata: readPicture };
}
