import { say } from '../i18n/say.ts';

interface AutoLabelRuleCheck {
  valid: boolean;
  errors: string[];
  warnings: string[];
}

/** A repeated group that repeats inside, such as "(a+)+": some texts keep the matcher busy for years. */
const CATASTROPHIC_BACKTRACKING_PATTERN = /\([^)]*[+*][^)]*\)[+*{]/;

/** The flags with which a rule is applied: all matches, and any case unless the rule says otherwise. */
export function effectiveRuleFlags(flags?: string): string {
  if (!flags) return 'gi';
  return flags.includes('g') ? flags : `${flags}g`;
}

export function validateAutoLabelRule(pattern: string, flags?: string): AutoLabelRuleCheck {
  try {
    new RegExp(pattern, effectiveRuleFlags(flags));
  } catch (error) {
    const reason = (error instanceof Error && error.message) || say('engine.unknown.error');
    return { valid: false, errors: [say('engine.invalidPattern', { reason }).words], warnings: [] };
  }
  const errors = CATASTROPHIC_BACKTRACKING_PATTERN.test(pattern)
    ? [
        'Pattern contains nested quantifiers which can cause catastrophic backtracking (ReDoS). Simplify the pattern to avoid nested repetition like (a+)+.',
      ]
    : [];
  const warnings = pattern.replaceAll(/\(\?[:<!=]/g, '').includes('(')
    ? []
    : [
        'Pattern has no capture groups. The entire match will be used as the label value. Add capture groups (parentheses) to extract specific parts.',
      ];
  return { valid: errors.length === 0, errors, warnings };
}
