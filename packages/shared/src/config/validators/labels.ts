/*
 * Checks a workspace's label file, from disk or as text; a missing file is only a warning. After
 * the schema, the label tree is flattened once, and that flat list serves both the search for
 * repeated IDs and the check of the auto rules. Depth is measured by a separate recursion over the
 * tree itself. The checks write to one shared `Findings`, so their order here shapes the report.
 */
import { validateAutoLabelRule } from '../../labels/auto-rule-check.ts';
import { LABEL_CONFIG_FILE } from '../../labels/config.ts';
import type { AutoLabelRule, LabelConfig } from '../../labels/types.ts';
import { placeOf } from '../../workspaces/places.ts';
import { WorkspaceLabelConfigSchema } from '../schemas/labels.ts';
import type { ValidationResult } from '../validation-result.ts';
import { type Findings, oneWarning } from '../checks/findings.ts';
import { checkFile, checkJsonText } from '../checks/json-file.ts';

/** Levels of a label tree, the top one included. */
export const MAX_LABEL_DEPTH = 5;

export function validateLabels(workspaceRootPath: string): ValidationResult {
  return checkFile(placeOf(workspaceRootPath, LABEL_CONFIG_FILE), LABEL_CONFIG_FILE, {
    missing: () => oneWarning(LABEL_CONFIG_FILE, 'Labels config does not exist (no labels configured)'),
    content: validateLabelsContent,
  });
}

export function validateLabelsContent(text: string): ValidationResult {
  return checkJsonText(text, LABEL_CONFIG_FILE, WorkspaceLabelConfigSchema, ({ labels }, findings) => {
    // Spread into an array because two loops read it, and a generator can be consumed just once.
    const placed = [...walk(labels)];
    checkIds(placed, findings);
    checkDepth(labels, findings);
    for (const { label, path } of placed) {
      for (const [index, rule] of (label.autoRules ?? []).entries()) {
        checkRule(rule, `${path}.autoRules[${index}]`, findings);
      }
    }
  });
}

interface PlacedLabel {
  label: LabelConfig;
  path: string;
}

/** Each label before its children, and those before its next sibling. */
function* walk(labels: readonly LabelConfig[], list = 'labels'): Generator<PlacedLabel> {
  for (const [index, label] of labels.entries()) {
    const path = `${list}[${index}]`;
    yield { label, path };
    // Paths grow with the recursion: the first child of the second label is
    // `labels[1].children[0]`.
    yield* walk(label.children ?? [], `${path}.children`);
  }
}

function checkIds(placed: readonly PlacedLabel[], findings: Findings): void {
  const seen = new Set<string>();
  for (const { label, path } of placed) {
    // The first label with an ID passes; a third one with the same ID gives a second error.
    if (seen.has(label.id)) {
      findings.error(
        `${path}.id`,
        `Duplicate label ID '${label.id}' — IDs must be globally unique across the tree`,
        'Each label must have a unique ID regardless of nesting level',
      );
    }
    seen.add(label.id);
  }
}

/**
 * `depth` is the level of the labels in the given list, counted from 1, so a list at level 6 is
 * the first to be reported.
 */
function checkDepth(labels: readonly LabelConfig[], findings: Findings, list = 'labels', depth = 1): void {
  if (depth > MAX_LABEL_DEPTH) {
    findings.error(
      list,
      `Label tree exceeds maximum depth of ${MAX_LABEL_DEPTH} levels`,
      `Flatten the hierarchy — ${MAX_LABEL_DEPTH} levels should be sufficient for any organization scheme`,
    );
    // Ends this branch, which gives one error however much deeper it goes. Sibling branches are
    // still visited.
    return;
  }
  for (const [index, { children }] of labels.entries()) {
    // An empty `children` array adds no level.
    if (children?.length) checkDepth(children, findings, `${list}[${index}].children`, depth + 1);
  }
}

function checkRule({ pattern, flags }: AutoLabelRule, path: string, findings: Findings): void {
  // An empty pattern counts as missing and is reported at the rule itself, not at `.pattern`.
  if (!pattern) {
    const message = 'Auto-label rule must have a "pattern" field';
    return findings.error(path, message, 'Add a regex pattern string to the rule');
  }
  const { errors, warnings } = validateAutoLabelRule(pattern, flags);
  for (const message of errors) {
    findings.error(`${path}.pattern`, message, 'Fix the regex pattern or remove the rule');
  }
  for (const message of warnings) findings.warn(`${path}.pattern`, message);
}
