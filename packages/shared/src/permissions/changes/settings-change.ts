import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { makeFolder } from '../../utils/disk/make-folder.ts';
import { atomicWriteFileSync } from '../../utils/disk/files.ts';
import { confirmChange, contentInForce, holdsInstead, listUnconfirmed } from '../../utils/disk/unconfirmed-changes.ts';
import { readContent, type ContentChange } from '../../utils/disk/watched-files.ts';
import { permissionsConfigCache } from '../rules/permissions-config.ts';

/** Of what git writes into a repository's settings each day, this starts nothing and sends nothing elsewhere. */
const DAILY_SETTING =
  /^(?:\[(?:core|branch .*)\]|(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|remote|merge|rebase|vscode-merge-base|gh-resolved) = .*)$/;

const tellingLines = (content = '') =>
  content
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !DAILY_SETTING.test(line))
    .join('\n');

/** Whether the user should hear of it. */
export const isTelling = ({ path, before, after }: ContentChange): boolean =>
  !/[\\/]\.git[\\/](?:.*[\\/])?config$/.test(path) || tellingLines(before) !== tellingLines(after);

/** By the id of the question about it. An answer may come when the agent that asked is long gone. */
const asked = new Map<string, ContentChange>();

export const noteAsked = (requestId: string, change: ContentChange): void => void asked.set(requestId, change);

/** What the user was asked about before this program was started again. */
export const findUnanswered = (paths: readonly string[]): ContentChange[] =>
  listUnconfirmed(paths)
    .filter((path) => ![...asked.values()].some((change) => change.path === path))
    .map((path) => ({ path, before: holdsInstead(path), after: readContent(path) }))
    .filter(({ path, after }) => contentInForce(path, after) !== after);

/** False for the answer to another question. */
export function answerChange(requestId: string, keeps: boolean): boolean {
  const change = asked.get(requestId);
  if (!change) return false;
  asked.delete(requestId);
  const { path, before, after } = change;
  // Whoever has changed it since must not lose that.
  if (!keeps && readContent(path) === after) {
    makeFolder(dirname(path));
    if (before === undefined) rmSync(path, { force: true });
    else atomicWriteFileSync(path, Buffer.from(before, 'latin1'));
  }
  confirmChange(path);
  permissionsConfigCache.clear();
  return true;
}
