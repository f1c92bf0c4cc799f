/** What the browser doesn't tell: the addresses of the window's history. They outlive a reload of the page. */
const KEY = 'velto-history';

/** The browser forgets all before them. */
const MOST_ENTRIES = 50;

const read = (): Map<number, string> => new Map(JSON.parse(sessionStorage.getItem(KEY) ?? '[]'));

export const currentSeq = (): number => (history.state as { seq?: number } | null)?.seq ?? 0;

/** A new entry takes the place of all that were ahead. */
export function writeEntry(how: 'push' | 'replace', search: string): void {
  const isNew = how === 'push';
  const seq = currentSeq() + (isNew ? 1 : 0);
  // A window that another one opened has inherited what that one kept.
  const entries = history.state === null ? new Map([[0, location.search]]) : read();
  if (isNew) for (const other of entries.keys()) if (other >= seq) entries.delete(other);
  entries.set(seq, search);
  history[`${how}State`]({ seq }, '', search);
  sessionStorage.setItem(KEY, JSON.stringify([...entries].slice(-MOST_ENTRIES)));
}

/** How far the nearest entry is, in a direction, that isn't to be passed over. */
export function findEntry(direction: 1 | -1, isPassedOver: (search: string) => boolean): number | undefined {
  const entries = read();
  for (let distance = direction; ; distance += direction) {
    const search = entries.get(currentSeq() + distance);
    if (search === undefined) return undefined;
    if (!isPassedOver(search)) return distance;
  }
}
