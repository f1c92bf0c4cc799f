/*
 * Checks which paths inside a workspace are followed, as a table of the expected answer and the
 * paths that should get it.
 */
import { expect, it } from 'vitest';
import { isWatchedPath } from './workspace-files.ts';

it.each([
  [true, ['', 'skills', 'skills/a', 'skills/a/SKILL.md', 'sessions/s/session.jsonl', 'labels', 'statuses/icons']],
  [true, ['.velto-workspace', '.velto-workspace/permissions.json', '.velto-workspace/sources/a/config.json']],
  [false, ['node_modules/x/index.js', 'src', 'skills/a/node_modules/x', 'sessions/s/data/out.csv']],
  [true, ['colleagues/a/colleague.json', 'projects/p', 'projects/p/config.json']],
  [false, ['projects/p/assets', 'projects/p/assets/notes.md']],
  [false, ['sources/.tmp-a-1234', 'sources/.tmp-a-1234/config.json']],
])('follows a path (%s) only where something is configured', (isWatched, paths) => {
  // Keeps the paths with the wrong answer, so a failure names them instead of saying just true or
  // false.
  expect(paths.filter((path) => isWatchedPath(path) !== isWatched)).toEqual([]);
});
