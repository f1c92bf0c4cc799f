const REPEATS = /<(?:[\w-]+:)?use\b|url\(\s*["']?#|\b(?:blur|drop-shadow)\(/i;
/** A blur works on every point of the picture, and takes as long as so many ordinary shapes. */
const SHAPES_PER_BLUR = 1000;
const BLURS = /^fe(?:GaussianBlur|DropShadow|Turbulence|Morphology|ConvolveMatrix|\w+Lighting)$/;
const BLURS_IN_STYLE = /\b(?:blur|drop-shadow)\(/g;
/** So often a rule of a style sheet may be held against a shape. */
const MOST_LOOKS = 3_000_000;
/** An entity with markup or other entities in it, which multiplies them before anybody can count. */
const MULTIPLYING_ENTITY = /<!ENTITY\s[^<>"']*["'][^"'>]*[<&]/i;
/** Noise is drawn once more for each octave, and nobody sees a tenth. */
const ENDLESS_NOISE = /numOctaves(?!\s*=\s*["']\s*\d\s*["'])/i;
const REFERENCE = /^\s*#(.+)|url\(\s*["']?#([^"')]+)/g;

/** What each element gets from the picture's own style sheets, as far as it can take long. */
function readStyleSheets(document: Document): Map<Element, string[]> {
  const styles = new Map<Element, string[]>();
  const elements = document.querySelectorAll('*').length;
  let looks = 0;
  const read = (rules: Iterable<CSSRule>) => {
    for (const rule of rules) {
      if (rule instanceof CSSGroupingRule) read(rule.cssRules);
      if (!(rule instanceof CSSStyleRule) || !REPEATS.test(rule.style.cssText)) continue;
      looks += elements;
      if (looks > MOST_LOOKS) throw new Error('Too many rules for so many shapes');
      for (const element of document.querySelectorAll(rule.selectorText)) {
        const known = styles.get(element);
        if (known) known.push(rule.style.cssText);
        else styles.set(element, [rule.style.cssText]);
      }
    }
  };
  for (const { sheet } of document.querySelectorAll('style')) if (sheet) read(sheet.cssRules);
  return styles;
}

/**
 * How many shapes a browser would draw for this picture. In a few lines one can repeat a group ten times in another,
 * and that one ten times in the next; the window that shows it stands still for good.
 */
export function countShapes(svg: string): number {
  if (MULTIPLYING_ENTITY.test(svg) || ENDLESS_NOISE.test(svg)) return Infinity;
  if (!REPEATS.test(svg)) return svg.match(/<\w/g)?.length ?? 0;
  const document = new DOMParser().parseFromString(svg, 'image/svg+xml');
  const byId = new Map([...document.querySelectorAll('[id]')].map((element) => [element.getAttribute('id'), element]));
  let styles: Map<Element, string[]>;
  const known = new Map<Element, number>();
  const count = (element: Element): number => {
    const counted = known.get(element);
    if (counted !== undefined) return counted;
    // What refers to itself is not drawn.
    known.set(element, 0);
    // Most attributes are numbers and names, and looking into each for what they never hold would take seconds.
    const values = Array.from(element.attributes, ({ value }) => value).filter((value) => /[#(]/.test(value));
    values.push(...(styles.get(element) ?? []));
    const references = values.flatMap((value) =>
      [...value.matchAll(REFERENCE)].flatMap(([, whole, part]) => byId.get(whole ?? part ?? '') ?? []),
    );
    const blurs =
      Number(BLURS.test(element.localName)) + values.flatMap((value) => value.match(BLURS_IN_STYLE) ?? []).length;
    const own = 1 + blurs * SHAPES_PER_BLUR;
    const shapes = [...element.children, ...references].reduce((sum, part) => sum + count(part), own);
    known.set(element, shapes);
    return shapes;
  };
  try {
    styles = readStyleSheets(document);
    return document.documentElement ? count(document.documentElement) : 0;
  } catch {
    // Too much even to be counted.
    return Infinity;
  }
}

/** What repeats, blurs or moves, and numbers that make a few shapes larger than a browser can take. */
const NEEDS_A_TRIAL =
  /dash|filter|pattern|mask|marker|clip|blur|shadow|scale|matrix|<\?|<!|[&@\\]|<[\w:-]*(?:use|style|text|image|animate\w*|set|object|script)\b|<svg[^]*<svg|\d{5}|\.000|\de[\d+-]/i;
const LONGEST_PLAIN = 6000;
/** Each at least one unit long, as in a dashed circle. Many lines could still have millions of them. */
const LONG_DASHES = /stroke-dasharray="(?:[1-9][\d.]*[ ,]+)*[1-9][\d.]*"/g;
const LONGEST_DASHED = 1000;

/** Whether an icon is one of the ordinary ones, which no window needs to fear. */
export function isPlainSvg(svg: string): boolean {
  const solid = svg.replaceAll(/\s+/g, ' ').replaceAll(LONG_DASHES, '');
  const longest = svg.includes('dasharray') ? LONGEST_DASHED : LONGEST_PLAIN;
  return solid.length <= longest && !NEEDS_A_TRIAL.test(solid);
}

/** Also what can't be read at a glance: other drawings inside it, and names that are spelled by numbers. */
const MAY_CHANGE =
  /<(?:[^\s<>/:]+:)?(?:animate\w*|set|image|foreignObject|script)\b|<\?xml-stylesheet|<!ENTITY|&#|[@\\]|encoding\s*=\s*["'](?!utf-8["'])/i;

/** Whether it looks the same at every moment and in every size. */
export const isStill = (svg: string): boolean => !MAY_CHANGE.test(svg);
