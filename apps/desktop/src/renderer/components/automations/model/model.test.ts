/*
 * Tests the automations model without rendering: how schedules read and when they run next, how a
 * stored config is parsed, how test results are summed up and which errors are found before
 * saving. Expected texts are English, so i18n is set up first.
 */
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { beforeAll, expect, test } from 'vitest';
import { computeNextRuns, describeCron } from '../../../lib/automations/cron.ts';
import { parseAutomationsConfig } from '../../../lib/automations/parse-config.ts';
import { checkConfigText, checkMatcher } from './check-config.ts';
import { toTestResult } from './outcomes.ts';

beforeAll(() => void setupI18n([initReactI18next]));

const actions = [{ type: 'flow', flow: 'report' }];

// Shapes that have no plain wording come back as the expression itself, such as a step in the
// weekdays or a fixed month. Four fields instead of five are invalid, which is told apart from
// those.
test.each([
  ['*/15 * * * *', 'Every 15 minutes'],
  ['0 * * * *', 'Every hour at :00'],
  ['0 9 * * 1-5', 'Weekdays at 09:00'],
  ['0 9 * * 7', 'At 09:00 (Sunday)'],
  ['0 9 * * 1,3-5', 'At 09:00 (Mon, Wed–Fri)'],
  ['0 9 * * */2', '0 9 * * */2'],
  ['0 0 1 * *', 'Monthly on day 1 at 00:00'],
  ['*/15 9 * * *', '*/15 9 * * *'],
  ['0 * * * 1', '0 * * * 1'],
  ['0 0 1 1 *', '0 0 1 1 *'],
  ['0 9 * *', 'Invalid schedule'],
])('%s reads "%s"', (cron, text) => expect(describeCron(cron)).toBe(text));

test('the next runs are those of the schedule’s zone', () => {
  // 09:00 in Tokyo is 00:00 UTC all year, as the zone has no daylight saving time, so the result
  // doesn't depend on the machine's zone or the date.
  expect(computeNextRuns('0 9 * * *', 2, 'Asia/Tokyo').map((run) => run.getUTCHours())).toEqual([0, 0]);
  // An hour of 75 is out of range, and the result is an empty list rather than an exception.
  expect(computeNextRuns('0 75 * * *')).toEqual([]);
});

test('a matcher that is left out keeps its place in the count', () => {
  // The null and the unknown action are dropped, yet the third entry keeps matcherIndex 2, its
  // place in the stored list, while its id ends in 0. A list that is a plain string is skipped,
  // and a cron that is a number is read as none.
  const LabelAdd = [null, { actions: [{ type: 'unknown' }] }, { actions, enabled: false, cron: 5 }];
  expect(parseAutomationsConfig({ automations: { Stop: 'x', LabelAdd } })).toMatchObject([
    { id: 'LabelAdd-0', storedId: undefined, matcherIndex: 2, name: 'Flow: report', enabled: false, cron: undefined },
  ]);
});

// Both succeed, but a prompt has merely been started by then, while a deny is finished at once.
test.each([
  ['prompt', true],
  ['deny', false],
] as const)('whether a tested %s can still fail', (type, isOngoing) => {
  const action = { type, success: true, stderr: '', duration: 1 } as const;
  expect(toTestResult({ actions: [action] })).toMatchObject({ state: 'success', isOngoing });
});

test('a test that failed says why in plain words', () => {
  const action = {
    type: 'prompt',
    success: false,
    stderr: 'ENOSPC: no space left on device, write',
    duration: 1,
  } as const;
  // The raw system error must not reach the user; its translation has to replace it.
  expect(toTestResult({ actions: [action] })).toMatchObject({ state: 'error', stderr: 'The drive is full' });
});

test('the schedule of a frame is listed', () => {
  // The parsed item has to carry over the cron and the air action unchanged.
  const SchedulerTick = [{ cron: '0 9 * * *', actions: [{ type: 'air', canvas: 'c', group: 'daily' }] }];
  expect(parseAutomationsConfig({ automations: { SchedulerTick } })).toMatchObject(SchedulerTick);
});

test('what the engine would leave out is found before it is written', () => {
  // The schema accepts any string as long as it compiles as a pattern, so an unclosed group has to
  // be reported.
  expect(checkMatcher('LabelAdd', { matcher: '(', actions })).toContain('Invalid regex');
  expect(checkMatcher('LabelAdd', { matcher: '^a$', actions })).toBeUndefined();
  expect(
    checkConfigText(JSON.stringify({ automations: { SchedulerTick: [{ cron: '0 75 * * *', actions }] } })),
  ).toContain('Invalid cron');
  // Broken JSON has to give a message instead of throwing.
  expect(checkConfigText('{')).toBeDefined();
});
