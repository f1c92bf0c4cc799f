/*
 * Checks how tryFiles chooses what to run again and adds up the results, with prepared reports in
 * place of real test runs. Each case gives the reports in order, the files each run must be asked
 * for, and the expected totals.
 */
import { expect, test } from 'vitest';
import { tryFiles, type FileResult } from './run-tests.mjs';

const result = (passed: number, ...failures: string[]) => ({ passed, skipped: 0, failures, secondTries: [] });

// In the first case, 2 from a and 2 from the second try of b make 4. Of c only the last failure
// remains, as it never passed.
test.each<[string, Record<string, FileResult>[], string[][], Partial<FileResult>]>([
  [
    'only the files that failed are tried again, and count once',
    [
      { a: result(2), b: result(1, 'b1'), c: result(0, 'c1') },
      { b: result(2), c: result(0, 'c2') },
      { c: result(0, 'c3') },
    ],
    [[], ['b', 'c'], ['c']],
    { passed: 4, failures: ['c3'], secondTries: ['b1'] },
  ],
  [
    'a run that died is begun again as it was',
    [{ a: result(1, 'a1') }, { '': result(0, 'died') }, { a: result(2) }],
    [[], ['a'], ['a']],
    { passed: 2, failures: [], secondTries: ['a1', 'died'] },
  ],
])('%s', (_, reports, expectedRuns, expected) => {
  const runs: string[][] = [];
  // push returns the new length, so the first call gets the first report while its files are
  // recorded.
  const run = (files: string[]) => reports[runs.push(files) - 1]!;
  expect(tryFiles(run, 3)).toMatchObject(expected);
  expect(runs).toEqual(expectedRuns);
});
