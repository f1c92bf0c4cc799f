import { collectAutoLabelRules, evaluateAutoLabels } from '@velto/shared/labels/auto-labels';
import { loadLabelConfig } from '@velto/shared/labels/config';
import { resolveSessionLabels } from '@velto/shared/labels/resolve';
import { findLabelById } from '@velto/shared/labels/tree';
import { formatLabelEntry } from '@velto/shared/labels/values';
import { withinTime } from '@velto/shared/permissions/commands/within-time';

/** A rule written by hand can take hours over a pasted text, and the whole server would wait for it. */
const RULES_TIME_MS = 100;

/** The entries that the workspace's automatic rules give a message. Throws when the rules run out of time. */
export function findRuleLabels(workspaceRoot: string, message: string): string[] {
  const { labels } = loadLabelConfig(workspaceRoot);
  if (collectAutoLabelRules(labels).length === 0) return [];
  const entries = withinTime(RULES_TIME_MS, () => evaluateAutoLabels(message, labels)).map(({ labelId, value }) =>
    findLabelById(labels, labelId)?.valueType ? formatLabelEntry(labelId, value) : labelId,
  );
  return resolveSessionLabels(entries, labels).resolved;
}
