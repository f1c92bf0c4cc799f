/*
 * Takes view expressions all the way from text to result: `matches` compiles one view, builds the
 * context of a session and tells whether the view comes back.
 */
import { expect, test, vi } from 'vitest';
import { buildViewContext, compileAllViews, evaluateViews } from './evaluation.ts';

/**
 * `isFlagged`, `model` and `lastMessageAt` are left out on purpose of the defaults: they become
 * false, null and null. `hasPendingPlan` follows from the last message's role.
 */
const session = {
  name: 'Fix "login"',
  sessionStatus: 'needs-review',
  permissionMode: 'safe',
  lastMessageRole: 'plan',
  messageCount: 12,
  hasUnread: true,
  labels: ['bug', 'priority::3'],
  tokenUsage: { costUsd: 0.5, totalTokens: 900 },
};

function matches(expression: string, fields: object = session): boolean {
  const views = compileAllViews([{ id: 'v', name: 'V', expression }]);
  return evaluateViews(buildViewContext(fields), views).length === 1;
}

// Nothing is converted: `messageCount > "1"` is false for 12, though plain JavaScript would say
// true, and null is not ordered against 0.
test.each([
  ['hasUnread == true', true],
  ['hasUnread', true],
  ['!hasUnread || isFlagged', false],
  ['hasPendingPlan == true', true],
  ['permissionMode == "safe" && messageCount >= 12', true],
  ['name == \'Fix "login"\'', true],
  ['name == "Fix \\"login\\""', true],
  ['!(sessionStatus == "done") && costUsd < 1', true],
  ['isFlagged == true || hasUnread == true && messageCount > 20', false],
  ['"bug" in labels && "priority" in labels && "priority::3" in labels', true],
  ['"bugs" in labels', false],
  ['model == null', true],
  ['lastMessageAt > 0', false],
  ['messageCount > "1"', false],
])('%s', (expression, expected) => expect(matches(expression)).toBe(expected));

test('fields that a session never had count as off', () => {
  expect(matches('hasUnread == false && isFlagged == false && sessionStatus == "todo"', {})).toBe(true);
});

// The last case nests so deeply that the parser can run out of stack; `compileView` catches that
// error like the others.
test.each([
  '',
  'hasUnread =',
  'hasUnread = true',
  'secret == 1',
  'constructor',
  'name.length > 1',
  '(true',
  'true true',
  'process.exit()',
  '('.repeat(100_000),
])('an expression that is none matches nothing: %.40s', (expression) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(matches(expression)).toBe(false);
});
