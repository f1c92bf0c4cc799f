import { effectiveRuleFlags } from './auto-rule-check.ts';
import type { AutoLabelRule, LabelConfig } from './types.ts';
import { VALUE_SEPARATOR } from './values.ts';

/** A label that a message's text suggests. */
export interface AutoLabelMatch {
  labelId: string;
  value: string;
  matchedText: string;
}

interface LabelWithRule {
  label: LabelConfig;
  rule: AutoLabelRule;
}

const MAX_MATCHES_PER_MESSAGE = 10;
const CODE = /```[\s\S]*?(?:```|$)|~~~[\s\S]*?(?:~~~|$)|`[^`\n]+`/g;
const FACTORS: Record<string, number> = { k: 1e3, m: 1e6, b: 1e9 };

export function collectAutoLabelRules(tree: readonly LabelConfig[]): LabelWithRule[] {
  return tree.flatMap((label) => [
    ...(label.autoRules ?? []).map((rule) => ({ label, rule })),
    ...collectAutoLabelRules(label.children ?? []),
  ]);
}

export function evaluateAutoLabels(message: string, tree: readonly LabelConfig[]): AutoLabelMatch[] {
  const text = message.replace(CODE, ' ');
  const kept = new Map<string, AutoLabelMatch>();
  for (const { label, rule } of collectAutoLabelRules(tree)) {
    for (const match of evaluateRegexRule(text, label, rule)) {
      if (kept.size >= MAX_MATCHES_PER_MESSAGE) return [...kept.values()];
      const key = `${match.labelId}${VALUE_SEPARATOR}${match.value}`;
      if (!kept.has(key)) kept.set(key, match);
    }
  }
  return [...kept.values()];
}

export function evaluateRegexRule(message: string, label: LabelConfig, rule: AutoLabelRule): AutoLabelMatch[] {
  const pattern = compile(label, rule);
  if (!pattern) return [];
  // `matchAll` steps on by itself after an empty match.
  return [...message.matchAll(pattern)].map((match) => {
    const value = rule.valueTemplate ? fillTemplate(rule.valueTemplate, match) : (match[1] ?? match[0]);
    return {
      labelId: label.id,
      value: label.valueType === 'number' ? normalizeNumber(value) : value,
      matchedText: match[0],
    };
  });
}

/** "$1,234", "1.5k" and "12 apples" become 1234, 1500 and 12; what is no number stays. */
export function normalizeNumber(raw: string): string {
  const text = raw.replace(/^[$€£¥]/, '').replaceAll(',', '');
  const [, digits, suffix] = /^(-?\d+(?:\.\d*)?)\s*([kmb])$/i.exec(text) ?? [];
  if (digits && suffix) {
    // Binary fractions: 1.1 times 1000 is a hair above 1100.
    const product = Number((Number(digits) * FACTORS[suffix.toLowerCase()]!).toPrecision(15));
    return Number.isInteger(product) ? String(product) : product.toFixed(2);
  }
  const number = Number.parseFloat(text);
  return Number.isFinite(number) ? String(number) : text;
}

function compile(label: LabelConfig, { pattern, flags }: AutoLabelRule): RegExp | undefined {
  try {
    return new RegExp(pattern, effectiveRuleFlags(flags));
  } catch (error) {
    console.warn(`[AutoLabel] Invalid regex for label "${label.id}": ${pattern}`, error);
    return undefined;
  }
}

function fillTemplate(template: string, match: RegExpExecArray): string {
  return template.replace(/\$(\d+)/g, (_, group: string) => match[Number(group)] ?? '');
}
