/*
 * Works out the number or sign that stands before a list paragraph, and what paragraphs get from
 * their styles. Numbering reads the definitions once and then keeps running counts. Its next
 * method moves a count on with each call, so it must be called once for each list paragraph, in
 * the order of the document. readStyles keeps no state: it gives each style its heading level and
 * list with what it inherits already filled in.
 */
import { find } from './blocks.ts';
import { attributeOf, elementsIn, readElements, type XmlElement } from './xml.ts';

const valueOf = (element: XmlElement | undefined) => element && attributeOf(element, 'val');
/**
 * Must run from greatest to least, for toRoman takes the first value that fits.
 */
const ROMAN: readonly [number, string][] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];
/**
 * 14 takes 'x' and leaves 4, which takes 'iv': 'xiv'. At 0 nothing fits, and the empty string ends
 * the recursion.
 */
function toRoman(number: number): string {
  const [value = 0, letters = ''] = ROMAN.find(([least]) => least <= number) ?? [];
  return value ? letters + toRoman(number - value) : '';
}
/**
 * Past z the letter is repeated: 26 is 'z', 27 'aa', 28 'bb'. At most nine letters are written,
 * however high the count.
 */
const toLetters = (number: number) =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.min(Math.ceil(number / 26), 9));
const FORMATS: Readonly<Record<string, (number: number) => string>> = {
  lowerLetter: toLetters,
  upperLetter: (number) => toLetters(number).toUpperCase(),
  lowerRoman: toRoman,
  upperRoman: (number) => toRoman(number).toUpperCase(),
  decimalZero: (number) => String(number).padStart(2, '0'),
};

interface Level {
  format: string;
  /**
   * A pattern such as '%1.%2', whose digits name levels counted from 1.
   */
  label: string;
  start: number;
}

/** Word counts its lists only when it shows them, and a contract is quoted by these numbers. */
export class Numbering {
  /**
   * Levels belong to a kind of list, and a list only points to its kind. Counts are kept by the
   * key that next chooses.
   */
  readonly #levels = new Map<string, Map<number, Level>>();
  readonly #lists = new Map<string, { kind: string; restarts: boolean }>();
  readonly #counts = new Map<string, number[]>();

  constructor(xml: string) {
    for (const item of readElements(xml, 'abstractNum', 'num', 'lvl', 'lvlOverride')) {
      if (item.name === 'abstractNum') {
        const toLevel = (level: XmlElement): [number, Level] => [
          Number(attributeOf(level, 'ilvl')),
          {
            format: valueOf(find(level, 'numFmt')) ?? 'decimal',
            label: valueOf(find(level, 'lvlText')) ?? '',
            start: Number(valueOf(find(level, 'start')) ?? 1),
          },
        ];
        this.#levels.set(attributeOf(item, 'abstractNumId') ?? '', new Map(elementsIn(item, 'lvl').map(toLevel)));
      }
      const id = item.name === 'num' && attributeOf(item, 'numId');
      if (id)
        this.#lists.set(id, {
          kind: valueOf(find(item, 'abstractNumId')) ?? '',
          restarts: !!find(item, 'lvlOverride'),
        });
    }
  }

  /** What stands before the next paragraph of a list; nothing when there is no such list. */
  next(listId: string, level: number): string | undefined {
    const list = this.#lists.get(listId);
    const levels = this.#levels.get(list?.kind ?? '');
    const own = levels?.get(level);
    if (!list || !own) return undefined;
    if (own.format === 'bullet') return '-';
    // Lists of one kind go on counting together, unless one has an override and so counts alone.
    // The added word keeps a list's id from meeting a kind with the same number.
    const key = list.restarts ? `${listId} restarted` : list.kind;
    const counts = this.#counts.get(key) ?? [];
    this.#counts.set(key, counts);
    // The first paragraph of a level gets its start.
    counts[level] = (counts[level] ?? own.start - 1) + 1;
    // Cutting off deeper levels makes them begin again. With '%1.%2' on the second level and both
    // starting at 1, levels 0, 1, 1, 0, 1 count 1, 1.1, 1.2, 2, 2.1.
    counts.length = level + 1;
    return own.label.replace(/%(\d)/g, (_, digit: string) => {
      const of = Number(digit) - 1;
      const { format = '', start = 1 } = levels?.get(of) ?? {};
      // A level that was skipped has no count yet and shows its start.
      const count = counts[of] ?? start;
      return FORMATS[format]?.(count) ?? String(count);
    });
  }
}

interface ParagraphStyle {
  /** Of a heading, from 1. */
  heading?: number;
  listId?: string;
  listLevel?: number;
}

export function readStyles(xml: string): ReadonlyMap<string, ParagraphStyle> {
  const items = new Map(readElements(xml, 'style').map((item) => [attributeOf(item, 'styleId') ?? '', item]));
  // Styles can be based on each other in a circle; patience ends the climb after ten.
  const read = (item: XmlElement | undefined, patience = 10): ParagraphStyle => {
    if (!item || patience === 0) return {};
    const inherited = read(items.get(valueOf(find(item, 'basedOn')) ?? ''), patience - 1);
    const name = valueOf(find(item, 'name'))?.toLowerCase() ?? '';
    // Levels 0 to 8 are headings 1 to 9, and 9 means none. Without a level, a name such as
    // 'heading 2' decides.
    const outline = Number(valueOf(find(item, 'outlineLvl')) ?? 9);
    const heading =
      name === 'title' ? 1 : outline < 9 ? outline + 1 : Number(/^heading (\d)$/.exec(name)?.[1]) || undefined;
    const listId = valueOf(find(item, 'numId'));
    // Still a string when tested below, where '0' counts as present; the number 0 would be dropped
    // and the inherited level kept.
    const listLevel = valueOf(find(item, 'ilvl'));
    return {
      ...inherited,
      ...(heading && { heading }),
      ...(listId && { listId }),
      ...(listLevel && { listLevel: Number(listLevel) }),
    };
  };
  return new Map(Array.from(items, ([id, item]) => [id, read(item)]));
}
