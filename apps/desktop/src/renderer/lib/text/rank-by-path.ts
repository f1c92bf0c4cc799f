/** 3 at the name's start, 2 at a word's, 1 anywhere else, 0 nowhere. */
function scoreName(name: string, segment: string): number {
  const text = name.toLowerCase();
  if (text.startsWith(segment)) return 3;
  if ([' ', '-', '_'].some((gap) => text.includes(gap + segment))) return 2;
  return text.includes(segment) ? 1 : 0;
}

function scorePath(path: readonly string[], segments: readonly string[]): number {
  let total = 0;
  let rest = path;
  for (const segment of segments) {
    const index = rest.findIndex((name) => scoreName(name, segment) > 0);
    if (index < 0) return 0;
    total += scoreName(rest[index]!, segment);
    rest = rest.slice(index + 1);
  }
  return total;
}

/** The items that a text such as "pri/hi" names, best first. A path ends with the item's own name. */
export function rankByPath<Item>(
  items: readonly Item[],
  text: string,
  pathOf: (item: Item) => readonly string[],
): Item[] {
  const segments = text
    .toLowerCase()
    .split('/')
    .map((segment) => segment.trim())
    .filter(Boolean);
  if (segments.length === 0) return [...items];
  return items
    .map((item) => ({ item, score: scorePath(pathOf(item), segments), name: pathOf(item).toReversed().join(' ') }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || a.name.localeCompare(b.name, undefined, { sensitivity: 'base' }))
    .map(({ item }) => item);
}
