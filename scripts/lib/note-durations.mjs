// Notes how long the files of the last `npm test` took, so that the next begins with the longest (longest-first.ts).
// Run it when long files have come, gone or changed: node scripts/lib/note-durations.mjs
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './packages.mjs';

/** The order of shorter ones makes no difference. */
const SHORTEST = 1;

const list = join(root, 'scripts/lib/test-durations.json');
const read = (path) => JSON.parse(readFileSync(path, 'utf8'));
const report = read(join(root, '.cache', 'tests.json'));
const measured = Object.entries(report).map(([path, { seconds = 0 }]) => [path, Math.round(seconds)]);
// A file that had to be tried again is the only one in the report of that second run.
const durations = Object.entries({ ...read(list), ...Object.fromEntries(measured) })
  .filter(([path, seconds]) => seconds >= SHORTEST && existsSync(join(root, path)))
  .toSorted(([, one], [, other]) => other - one);
writeFileSync(list, `${JSON.stringify(Object.fromEntries(durations), null, 2)}\n`);
