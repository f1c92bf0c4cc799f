/** Made once: `localeCompare` looks its rules up for each of the many thousand pairs. */
export const { compare: compareNames } = new Intl.Collator(undefined, { sensitivity: 'base' });

/** 3 at the start, 2 at the start of a later word, 1 anywhere. The segment is in lower case. */
export function segmentScore(part: string, segment: string): number {
  const text = part.toLowerCase();
  if (text.startsWith(segment)) return 3;
  if ([...text.matchAll(/[\s_-]/g)].some(({ index }) => text.startsWith(segment, index + 1))) return 2;
  return text.includes(segment) ? 1 : 0;
}

export const segmentsOf = (filter: string): string[] =>
  filter
    .toLowerCase()
    .split('/')
    .map((segment) => segment.trim())
    .filter(Boolean);

/** Each segment takes the first fitting name after that of the segment before; 0 when the names run out. */
export function scorePath(path: readonly string[], segments: readonly string[]): number {
  let total = 0;
  let rest = path;
  for (const segment of segments) {
    const index = rest.findIndex((name) => segmentScore(name, segment) > 0);
    if (index < 0) return 0;
    total += segmentScore(rest[index]!, segment);
    rest = rest.slice(index + 1);
  }
  // Whoever types a group's name and Enter means the group, not the first label in it.
  return rest.length === 0 ? total + 0.5 : total;
}

/** The items that a text such as "pri/hi" names, best first. A path ends with the item's own name. */
export function rankByPath<Item>(
  items: readonly Item[],
  text: string,
  pathOf: (item: Item) => readonly string[],
): Item[] {
  const segments = segmentsOf(text);
  if (segments.length === 0) return [...items];
  return items
    .map((item) => ({ item, score: scorePath(pathOf(item), segments), name: pathOf(item).toReversed().join(' ') }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || compareNames(a.name, b.name))
    .map(({ item }) => item);
}
