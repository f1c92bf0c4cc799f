import { isRecord } from '../utils/is-record.ts';
import { readName } from '../utils/read-name.ts';
import type { AutoLabelRule, LabelConfig } from './types.ts';

/**
 * The labels of a hand-written tree as far as they are sound. Every message is held against the rules and every list of
 * sessions against the names, so one that is missing would stop both.
 */
export function soundLabels(nodes: readonly unknown[]): LabelConfig[] {
  return nodes.filter(isNamed).map((node) => {
    const label = { ...node, name: readName(node.name, node.id) };
    if (Array.isArray(node.children)) label.children = soundLabels(node.children);
    else delete label.children;
    if (Array.isArray(node.autoRules)) label.autoRules = node.autoRules.filter(isRule);
    else delete label.autoRules;
    return label;
  });
}

type NamedNode = Omit<LabelConfig, 'name'> & { name?: unknown };

const isNamed = (node: unknown): node is NamedNode => isRecord(node) && typeof node.id === 'string' && node.id !== '';

function isRule(rule: unknown): rule is AutoLabelRule {
  if (!isRecord(rule) || typeof rule.pattern !== 'string') return false;
  return [rule.flags, rule.valueTemplate].every((text) => text == null || typeof text === 'string');
}
