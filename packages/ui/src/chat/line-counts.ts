/*
 * Sums up the changes of a turn as distinct files, added lines and removed lines, leaving out
 * those that failed. A change with a diff is counted by the signs at its line starts; for the
 * rest, the old and new texts are compared as bags of lines.
 */
import type { FileChange } from './file-change.ts';

interface LineCounts {
  added: number;
  removed: number;
}

function countUnified(diff: string): LineCounts {
  // The file headers begin with the same signs as changed lines, so they are dropped before
  // counting.
  const lines = diff.split('\n').filter((line) => !line.startsWith('+++') && !line.startsWith('---'));
  return {
    added: lines.filter((line) => line.startsWith('+')).length,
    removed: lines.filter((line) => line.startsWith('-')).length,
  };
}

/**
 * An empty text has no lines, where `split` alone would give one. A final line break adds none:
 * "a\n" is one line.
 */
const toLines = (text: string): string[] => (text ? text.replace(/\n$/, '').split('\n') : []);

/** Counts lines that only one side has. Moved lines don't count, which a summary can afford and a diff can't. */
function countTexts(original: string, modified: string): LineCounts {
  // How many copies of each old line are still unmatched. Each match uses one up, so going from
  // one "a" to two adds one.
  const left = new Map<string, number>();
  const oldLines = toLines(original);
  const newLines = toLines(modified);
  for (const line of oldLines) left.set(line, (left.get(line) ?? 0) + 1);
  let added = 0;
  for (const line of newLines) {
    const count = left.get(line) ?? 0;
    if (count > 0) left.set(line, count - 1);
    else added += 1;
  }
  // `newLines.length - added` is the number of matched lines. From x, y to x, z, w, two are added
  // and one matches, so 2 - 1 = 1 is removed.
  return { added, removed: oldLines.length - (newLines.length - added) };
}

export function countChangedLines(changes: FileChange[]): LineCounts & { files: number } {
  const done = changes.filter(({ error }) => !error);
  const counts = done.map(({ unifiedDiff, original, modified }) =>
    unifiedDiff ? countUnified(unifiedDiff) : countTexts(original, modified),
  );
  return {
    files: new Set(done.map(({ filePath }) => filePath)).size,
    added: counts.reduce((sum, { added }) => sum + added, 0),
    removed: counts.reduce((sum, { removed }) => sum + removed, 0),
  };
}
