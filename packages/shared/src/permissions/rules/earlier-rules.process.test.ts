/*
 * Replays the update of an installed `default.json` for each commit that git lists for that file.
 * An older version goes through `migratePermissions` together with the current rules and the
 * withdrawn ones, and has to come out with the allowed patterns and hints of the current file.
 * Denials are not compared, as the migration adds none.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { migratePermissions } from './permissions-defaults.ts';
import { patternText } from './permissions-patterns.ts';
import type { PermissionsConfigFile } from './permissions-schema.ts';

const folder = join(import.meta.dirname, '../../../../../apps/desktop/resources/permissions');
const read = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8')) as PermissionsConfigFile;
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' });

/** All that somebody may have installed, or nothing in a copy without its history. */
function earlierRules(): [commit: string, rules: PermissionsConfigFile][] {
  try {
    // The output ends with a newline, so the split leaves an empty piece that `filter` drops.
    const commits = git('log', '--format=%h', '--', 'default.json').split('\n').filter(Boolean);
    return commits.map((commit) => [commit, JSON.parse(git('show', `${commit}:./default.json`))]);
  } catch {
    return [];
  }
}

/**
 * Sorted, since a migration puts new rules behind those that stay: the same rules in another order
 * are no difference.
 */
const textsOf = ({ allowedBashPatterns, allowedMcpPatterns, blockedCommandHints }: PermissionsConfigFile) => ({
  bash: allowedBashPatterns?.map(patternText).toSorted(),
  mcp: allowedMcpPatterns?.map(patternText).toSorted(),
  hints: blockedCommandHints?.map((hint) => JSON.stringify(hint)).toSorted(),
});

it('leaves no rule in an installed copy that a later version has corrected', ({ skip }) => {
  const [shipped, withdrawn, earlier] = [read('default.json'), read('withdrawn.json'), earlierRules()];
  skip(earlier.length === 0, 'The history of the rules is not here');
  for (const [commit, rules] of earlier) {
    // A copy with an equal version would not be migrated, so the rules of such a commit must match
    // as they are.
    const isOlder = rules.version! < shipped.version!;
    const updated = isOlder ? migratePermissions(rules, shipped, withdrawn) : rules;
    // The commit stands on both sides only so that a failure shows which one it was.
    expect({ commit, ...textsOf(updated) }).toEqual({ commit, ...textsOf(shipped) });
  }
});
