/*
 * Pins the rounding of elapsed times and the exact moments at which ended tasks drop out of the
 * list.
 */
import { expect, test } from 'vitest';
import type { BackgroundTask } from '../../../atoms/sessions/background-tasks.ts';
import { formatElapsed, withoutExpired } from './task-display.ts';

test('times lose their smallest unit as they grow', () => {
  expect([59, 61, 120, 3599, 3661, 7200].map(formatElapsed)).toEqual(['59s', '1m 1s', '2m', '59m 59s', '1h 1m', '2h']);
});

test('ended tasks linger, orphans longer, running ones for good', () => {
  // Completion at 0 makes the second argument below the age of each ended task.
  const tasks = ['running', 'completed', 'orphaned'].map((status) => ({ status, completedAt: 0 }) as BackgroundTask);
  // Checks identity, not just equality: callers rely on getting the same array back.
  expect(withoutExpired(tasks, 7999)).toBe(tasks);
  expect(withoutExpired(tasks, 8000)).toEqual([tasks[0], tasks[2]]);
  expect(withoutExpired(tasks, 20_000)).toEqual([tasks[0]]);
});
