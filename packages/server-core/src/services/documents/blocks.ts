import type { XmlElement, XmlNode } from './xml.ts';

/** Word allows 63 columns. A file can name any number for the width of a cell. */
const WIDEST_CELL = 63;

const isText = (node: XmlNode): node is string => typeof node === 'string';
export const textsOf = ({ children }: XmlElement): string => children.filter(isText).join('');
export const find = ({ children }: XmlElement, name: string): XmlElement | undefined =>
  children.find((node): node is XmlElement => !isText(node) && node.name === name);

const make = (name: string, children: XmlNode[]): XmlElement => ({ name, attributes: '', children });

/** Text with a place of its own, such as a text box. It follows the paragraph that holds it. */
export const toAside = (children: XmlNode[]): XmlElement => make('aside', children);
const isAside = (node: XmlNode) => !isText(node) && node.name === 'aside';

/** The agent can take it out of the file and look at it. */
export const toPicture = (part: string): XmlElement => toAside([`\n[Picture in this file: ${part}]\n`]);

/** Blocks are texts that begin and end with a line break, so that they can simply be joined. */
export function toParagraph(element: XmlElement, before = '\n'): XmlNode[] {
  const text = textsOf(element).trim();
  return [
    ...(text ? [`${before}${text}\n`] : []),
    ...element.children.filter(isAside).flatMap((aside) => (aside as XmlElement).children),
  ];
}

export const toCell = (element: XmlElement, width = 1): XmlElement =>
  make('cell', [
    toText(element.children, true).trim(),
    ...Array.from({ length: Math.min(width, WIDEST_CELL) - 1 }, () => ''),
  ]);

export const toRow = ({ children }: XmlElement, blanksBefore = 0): XmlElement =>
  make('row', [
    ...Array.from({ length: Math.min(blanksBefore, WIDEST_CELL) }, () => ''),
    ...children.flatMap((node) => (!isText(node) && node.name === 'cell' ? node.children : [])),
  ]);

export const toTable = ({ children }: XmlElement): XmlElement =>
  make(
    'table',
    children.filter((node) => !isText(node) && node.name === 'row'),
  );

const inLine = (cell: string) =>
  cell
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('<br>')
    .replaceAll('|', String.raw`\|`);

/** The first row becomes the head; rows may differ in length. */
export function toMarkdownTable(rows: readonly (readonly string[])[]): string {
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 0);
  const [head = [], ...body] = rows;
  if (!width) return '';
  const line = (row: readonly string[]) => `| ${row.map(inLine).join(' | ')} |`;
  const blanks = Array.from({ length: width - head.length }, () => '');
  return [line([...head, ...blanks]), `|${' --- |'.repeat(width)}`, ...body.map(line)].join('\n');
}

/** A table within a cell can't be one of its own, so its rows become lines. */
export function toText(nodes: readonly XmlNode[], isInCell = false): string {
  const toBlock = (node: XmlNode): string => {
    if (isText(node)) return node;
    if (node.name === 'aside') return toText(node.children, isInCell);
    if (node.name !== 'table') return '';
    const rows = node.children.map((row) => (row as XmlElement).children as string[]);
    return `\n${isInCell ? rows.map((row) => row.join(', ')).join('\n') : toMarkdownTable(rows)}\n`;
  };
  return nodes.map(toBlock).join('');
}
