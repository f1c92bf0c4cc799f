/*
 * Follows calls of a turn from their raw inputs to a flat list of changes, and from there to the
 * totals of files and lines. The first test covers the input shapes, the ids made from them and
 * the lookup by activity; the second covers the counting.
 */
import { describe, expect, it } from 'vitest';
import { collectFileChangesFromActivities, getFirstFileChangeIdForActivity } from './file-change.ts';
import { countChangedLines } from './line-counts.ts';
import type { ActivityItem } from './turns.ts';

/**
 * The status stays "completed" even with an error, as collecting and counting look at `error`
 * alone.
 */
const activity = (id: string, toolName: string, toolInput?: Record<string, unknown>, error?: string): ActivityItem => ({
  id,
  type: 'tool',
  status: 'completed',
  timestamp: 0,
  toolName,
  toolInput,
  error,
});
/**
 * Two entries, so each id gets an index. A single edit would keep the bare id of its call.
 */
const edits = [
  { oldText: 'a', newText: 'b' },
  { oldText: 'c', newText: 'd' },
];
const patches = [
  { path: '/a.ts', diff: '--- a\n+++ b\n-x\n+y\n+z' },
  { path: '/b.ts', diff: '+n' },
];

describe('file changes of a turn', () => {
  it('knows the input shapes of all backends', () => {
    const changes = collectFileChangesFromActivities([
      activity('e1', 'Edit', { file_path: '/s.ts', old_string: '', oldText: 'o', new_string: 'n' }, 'failed'),
      activity('e2', 'Edit', { path: '/s.ts', edits }),
      activity('e3', 'Edit', { changes: patches }),
      activity('w1', 'Write', { file_path: '/n.ts' }),
      activity('r1', 'Read', { file_path: '/n.ts' }),
      activity('e4', 'Edit'),
    ]);
    // The read and the edit without input leave nothing behind; the others keep the order of their
    // calls.
    expect(changes.map(({ id }) => id)).toEqual(['e1', 'e2:0', 'e2:1', 'e3-/a.ts', 'e3-/b.ts', 'w1']);
    // `old_string` is empty here, so the first text that isn't, `oldText`, is taken.
    expect(changes[0]).toMatchObject({ original: 'o', modified: 'n', error: 'failed' });
    expect(changes[3]).toMatchObject({ original: '', unifiedDiff: patches[0]!.diff });
    // No change is called just "e2", so the first id that begins with "e2:" is found.
    expect(getFirstFileChangeIdForActivity('e2', changes)).toBe('e2:0');
    expect(getFirstFileChangeIdForActivity('e3', changes)).toBe('e3-/a.ts');
    expect(getFirstFileChangeIdForActivity('r1', changes)).toBeUndefined();
  });

  it('counts files and lines of what succeeded', () => {
    const changes = collectFileChangesFromActivities([
      activity('a', 'Edit', { file_path: '/s.ts', old_string: 'x\ny', new_string: 'x\nz\nw' }),
      activity('b', 'Edit', { changes: patches }),
      activity('c', 'Write', { file_path: '/lost.ts', content: 'a\nb' }, 'no space left'),
    ]);
    // Call `a` adds z and w and removes y; the patches add three lines and remove one. The failed
    // write counts neither as a file nor by its lines.
    expect(countChangedLines(changes)).toEqual({ files: 3, added: 5, removed: 2 });
  });
});
