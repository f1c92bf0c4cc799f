import { expect, test, vi } from 'vitest';
import { evaluateAutoLabels, normalizeNumber } from './auto-labels.ts';
import { resolveSessionLabels } from './resolve.ts';
import type { AutoLabelRule, LabelConfig } from './types.ts';

const label = (id: string, autoRules: AutoLabelRule[], more: Partial<LabelConfig> = {}): LabelConfig => ({
  id,
  name: id,
  autoRules,
  ...more,
});

test.each([
  ['$1,234', '1234'],
  ['1.5k', '1500'],
  ['1.1k', '1100'],
  ['2.345M', '2345000'],
  ['1.2345k', '1234.50'],
  ['€3b', '3000000000'],
  ['12 apples', '12'],
  ['abc', 'abc'],
])('%s is the number %s', (raw, expected) => expect(normalizeNumber(raw)).toBe(expected));

test('rules suggest labels with values from the text, but not from code', () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  const tree = [
    label('broken', [{ pattern: '(' }]),
    label('amount', [{ pattern: '\\$([\\d.]+k?)' }, { pattern: 'total (\\d+)' }], { valueType: 'number' }),
    label('issue', [{ pattern: '([A-Z]+)-(\\d+)', flags: 'm', valueTemplate: '$2/$1$9' }]),
    label('empty', [{ pattern: 'z*' }]),
  ];
  const found = evaluateAutoLabels('$1.5k TOTAL 1500 for AB-7, not ab-8\n```\nXY-9 $3\n```', tree);
  expect(found.slice(0, 3)).toEqual([
    { labelId: 'amount', value: '1500', matchedText: '$1.5k' },
    { labelId: 'issue', value: '7/AB', matchedText: 'AB-7' },
    { labelId: 'empty', value: '', matchedText: '' },
  ]);
  expect(found).toHaveLength(3);
  expect(warned.mock.calls[0]![0]).toBe('[AutoLabel] Invalid regex for label "broken": (');
});

test('labels that an agent writes are checked against the workspace', () => {
  const tree: LabelConfig[] = [
    { id: 'bug', name: 'Defect' },
    { id: 'priority', name: 'Priority', valueType: 'number' },
  ];
  const entries = ['defect', 'Priority::3', 'priority', 'priority::high', 'sprint::Q1', 'nope', 'bug::x'];
  expect(resolveSessionLabels(entries, tree)).toEqual({
    resolved: ['bug', 'priority::3', 'priority'],
    unknown: ['priority::high', 'sprint::Q1', 'nope', 'bug::x'],
    available: ['bug', 'priority'],
    reasons: {
      'priority::high': 'label "priority" expects a number value, got "high"',
      'sprint::Q1': 'label "sprint" is not configured',
      nope: 'unknown label',
      'bug::x': 'label "bug" doesn\'t accept a value (no valueType configured)',
    },
  });
});
