/** An hour of a designer's work has tens of thousands; a browser needs seconds for a hundred thousand. */
const MOST_SHAPES = 30_000;
const REPEATS = /<(?:[\w-]+:)?use\b|url\(\s*["']?#/i;
/** An entity with markup or other entities in it, which multiplies them before anybody can count. */
const MULTIPLYING_ENTITY = /<!ENTITY\s[^<>"']*["'][^"'>]*[<&]/i;
/** Noise is drawn once more for each octave, and nobody sees a tenth. */
const ENDLESS_NOISE = /numOctaves(?!\s*=\s*["']\s*\d\s*["'])/i;
const REFERENCE = /^\s*#(.+)|url\(\s*["']?#([^"')]+)/g;

/**
 * Whether a browser can draw this picture in a moment. In a few lines one can repeat a group ten times in another, and
 * that one ten times in the next; the window that shows it stands still for good.
 */
export function isQuicklyDrawn(svg: string): boolean {
  if (MULTIPLYING_ENTITY.test(svg) || ENDLESS_NOISE.test(svg)) return false;
  if (!REPEATS.test(svg)) return (svg.match(/<\w/g)?.length ?? 0) <= MOST_SHAPES;
  const document = new DOMParser().parseFromString(svg, 'image/svg+xml');
  const byId = new Map([...document.querySelectorAll('[id]')].map((element) => [element.getAttribute('id'), element]));
  const known = new Map<Element, number>();
  const count = (element: Element): number => {
    const counted = known.get(element);
    if (counted !== undefined) return counted;
    // What refers to itself is not drawn.
    known.set(element, 0);
    const references = [...element.attributes].flatMap(({ value }) =>
      [...value.matchAll(REFERENCE)].flatMap(([, whole, part]) => byId.get(whole ?? part ?? '') ?? []),
    );
    const shapes = [...element.children, ...references].reduce((sum, part) => sum + count(part), 1);
    known.set(element, shapes);
    return shapes;
  };
  try {
    return !document.documentElement || count(document.documentElement) <= MOST_SHAPES;
  } catch {
    // Nested too deeply even to be counted.
    return false;
  }
}
