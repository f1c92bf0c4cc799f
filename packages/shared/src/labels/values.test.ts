/*
 * Checks how label entries are read, written, validated and displayed, and which patterns
 * automatic label rules may use. The tables pin down the edges, above all where text stops being a
 * number or a date.
 */
import { describe, expect, it } from 'vitest';
import { validateAutoLabelRule } from './auto-rule-check.ts';
import { formatDisplayValue, formatLabelEntry, parseLabelEntry, validateLabelValue } from './values.ts';

// Only the first '::' splits an entry. An impossible day stays text when it stands alone, but with
// a time it rolls over: February 30 becomes March 2. 24:00 is the next midnight, while 24:01 is no
// time at all and stays text.
it.each([
  ['bug', { id: 'bug' }],
  ['note::a::b', { id: 'note', rawValue: 'a::b', value: 'a::b' }],
  ['priority::', { id: 'priority', rawValue: '', value: '' }],
  ['n::007', { id: 'n', rawValue: '007', value: 7 }],
  ['n::2024', { id: 'n', rawValue: '2024', value: 2024 }],
  ['d::2025-02-30', { id: 'd', rawValue: '2025-02-30', value: '2025-02-30' }],
  ['d::2025-02-28', { id: 'd', rawValue: '2025-02-28', value: new Date('2025-02-28T00:00:00Z') }],
  ['d::2025-02-30T10:00', { id: 'd', rawValue: '2025-02-30T10:00', value: new Date('2025-03-02T10:00:00Z') }],
  ['d::2025-01-05T24:00', { id: 'd', rawValue: '2025-01-05T24:00', value: new Date('2025-01-06T00:00:00Z') }],
  ['d::2025-01-05T24:01', { id: 'd', rawValue: '2025-01-05T24:01', value: '2025-01-05T24:01' }],
])('reads the entry %s', (entry, expected) => {
  expect(parseLabelEntry(entry)).toEqual(expected);
});

// A time of 00:00 UTC is written as a bare date, whatever its seconds; other times are written to
// the minute.
it.each([
  [undefined, 'due'],
  [3, 'due::3'],
  ['', 'due::'],
  [new Date('2026-01-30T00:00:45Z'), 'due::2026-01-30'],
  [new Date('2026-01-30T09:05:00Z'), 'due::2026-01-30T09:05'],
])('writes the value %s as %s', (value, expected) => {
  expect(formatLabelEntry('due', value)).toBe(expected);
});

// Numbers take a minus sign and decimals but no plus sign or exponent. The cast in the last row
// lets a type outside the union through, and nothing is valid for it.
it.each([
  ['1e3', 'number', false],
  ['+1', 'number', false],
  ['-0.50', 'number', true],
  ['', 'string', true],
  ['2025-02-30', 'date', false],
  ['2025-02-30T10:00', 'date', true],
  ['5', 'date', false],
  ['5', 'colour' as 'date', false],
] as const)('%s as %s is valid: %s', (raw, type, expected) => {
  expect(validateLabelValue(raw, type)).toBe(expected);
});

it('shows dates in the reader’s form and links without their frame', () => {
  // The locale is passed so that the result doesn't depend on the machine's own.
  expect(formatDisplayValue('2026-01-30', 'date', 'en-US')).toBe('Jan 30, 2026');
  expect(formatDisplayValue('https://www.example.org/a/', 'link')).toBe('example.org/a');
  expect(formatDisplayValue('2026-01-30', 'string')).toBe('2026-01-30');
});

describe('rules for automatic labels', () => {
  // The columns after the flags are validity and the number of warnings. A repeated group that
  // directly holds a repetition, as in '(a+)+', is refused, while '((a+)b)+' passes. A pattern
  // without a plain capture group is valid but brings a warning.
  it.each([
    ['([A-Z]+-\\d+)', undefined, true, 0],
    ['ticket-\\d+', undefined, true, 1],
    ['(?<id>\\d+)', undefined, true, 1],
    ['(a+)+', undefined, false, 0],
    ['(?:\\d+){2,5}(x)', undefined, false, 0],
    ['((a+)b)+', undefined, true, 0],
    ['(', undefined, false, 0],
    ['(a)', 'ii', false, 0],
  ])('%s with flags %s: valid %s, %i warnings', (pattern, flags, valid, warnings) => {
    const result = validateAutoLabelRule(pattern, flags);
    // A refused rule is expected to carry exactly one error.
    expect([result.valid, result.errors.length, result.warnings.length]).toEqual([valid, valid ? 0 : 1, warnings]);
  });
});
