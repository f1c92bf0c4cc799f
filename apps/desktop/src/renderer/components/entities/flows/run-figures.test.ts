/*
 * Reads three runs one minute after their start: 60 s while running, 20 s with a recorded end, no
 * time without one.
 */
import { expect, test } from 'vitest';
import { formatRunFigures } from './run-figures.ts';

test.each([
  ['running', undefined, '60s · 5 tok'],
  ['failed', '2026-01-01T00:00:20Z', '20s · 5 tok'],
  ['interrupted', undefined, '5 tok'],
])('a run that is %s and ended at %s took "%s"', (status, settledAt, figures) => {
  const run = { status, startedAt: '2026-01-01T00:00:00Z', settledAt, tokensUsed: 5 };
  expect(formatRunFigures(run, Date.parse('2026-01-01T00:01:00Z'))).toBe(figures);
});
