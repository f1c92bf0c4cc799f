export interface TextEdit {
  from: number;
  to: number;
  text: string;
}

/** What makes one text the other, as a single stretch that was replaced. */
export function findEdit(before: string, after: string): TextEdit {
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from++;
  let end = 0;
  while (end < shorter - from && before.at(-1 - end) === after.at(-1 - end)) end++;
  return { from, to: before.length - end, text: after.slice(from, after.length - end) };
}

/** Several windows may add the same by themselves, as a message that is given back to each of them. */
const hasLines = (text: string, lines: string): boolean => `\n${text.trim()}\n`.includes(`\n${lines.trim()}\n`);

function putSideBySide(before: string, theirs: string, ours: string): string {
  if (hasLines(theirs, ours)) return theirs;
  if (hasLines(ours, theirs)) return ours;
  // Who is in the middle of a word goes on with it.
  const isInWord = /\S$/.test(before) && /^\S/.test(ours);
  const [first, second] = isInWord ? [ours, theirs] : [theirs, ours];
  return /\S$/.test(first) && /^\S/.test(second) ? `${first} ${second}` : first + second;
}

/** Brings together what two sides made of one text. Where both wrote in the same place, both stay. */
export function mergeTexts(base: string, theirs: string, ours: string): string {
  if (ours === base || ours === theirs) return theirs;
  if (theirs === base) return ours;
  const [their, our] = [findEdit(base, theirs), findEdit(base, ours)];
  const [first, second] = their.from <= our.from && their.to <= our.to ? [their, our] : [our, their];
  const isSamePlace = first.from === second.from && first.to === second.to;
  if (first.to <= second.from && !isSamePlace)
    return (
      base.slice(0, first.from) + first.text + base.slice(first.to, second.from) + second.text + base.slice(second.to)
    );
  // What one side only took away, the other still works on.
  if (!their.text) return ours;
  if (!our.text) return theirs;
  const [from, to] = [Math.min(their.from, our.from), Math.max(their.to, our.to)];
  const stretchOf = (text: string) => text.slice(from, text.length - (base.length - to));
  const before = base.slice(0, from);
  return before + putSideBySide(before, stretchOf(theirs), stretchOf(ours)) + base.slice(to);
}
