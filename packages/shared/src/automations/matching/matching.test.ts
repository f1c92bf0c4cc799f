import { expect, it } from 'vitest';
import type { AutomationCondition } from '../condition-schema.ts';
import { expandWebhookAction, pickUsedVariables } from '../webhooks/expand.ts';
import { evaluateConditions } from './conditions.ts';
import { matchesCron } from './cron.ts';
import { matcherMatchesBusEvent, parsePromptReferences } from './matchers.ts';
import { buildEnvFromPayload, buildWebhookEnv, expandEnvVars } from './variables.ts';

const base = { workspaceId: 'w', timestamp: 0 };
const is = (field: string, value: unknown): AutomationCondition => ({ condition: 'state', field, value });

it.each<[AutomationCondition, boolean]>([
  [{ condition: 'time', after: '22:00', before: '06:00' }, true],
  [{ condition: 'time', after: '22:00', before: '00:30' }, false],
  [{ condition: 'time', after: '00:30', before: '00:30' }, false],
  [{ condition: 'time', weekday: ['sat'] }, true],
  [{ condition: 'time', weekday: ['sat'], timezone: 'UTC' }, false],
  [{ condition: 'state', field: 'permissionMode', to: 'allow-all' }, true],
  [{ condition: 'state', field: 'absent', not_value: 1 }, false],
  [{ condition: 'state', field: 'constructor', not_value: 1 }, false],
  [{ condition: 'state', field: 'count', contains: '1' }, false],
  [is('count', 1), false],
  [{ condition: 'not', conditions: [is('count', '1'), is('count', '2')] }, false],
])('at 00:30 on a Saturday in Budapest, %j is %s', (condition, holds) => {
  const context = { now: new Date('2026-01-02T23:30Z'), matcherTimezone: 'Europe/Budapest' };
  expect(evaluateConditions([condition], { ...context, payload: { newMode: 'allow-all', count: '1' } })).toBe(holds);
});

it.each([
  ['skips', '2026-03-28T12:00Z'],
  ['repeats', '2026-10-24T12:00Z'],
])('runs a daily schedule once in the night in which the clock %s its hour', (_what, start) => {
  const minutes = Array.from({ length: 1440 }, (_, index) => Date.parse(start) + index * 60_000);
  expect(minutes.filter((now) => matchesCron('30 2 * * *', 'Europe/Budapest', now))).toHaveLength(1);
});

it('lets no sender call itself verified', () => {
  const payload = { ...base, subject: 'a', verified: false, data: { verified: true } };
  expect(matcherMatchesBusEvent({ actions: [], conditions: [is('verified', true)] }, 'ExternalEvent', payload)).toBe(
    false,
  );
  expect(buildWebhookEnv('ExternalEvent', payload).VELTO_VERIFIED).toBe('false');
});

it('inserts foreign text once, escaped for prompts, and shows webhooks nothing of the process', () => {
  const payload = { ...base, sessionName: '$PATH "x"' };
  const text = '${VELTO_SESSION_NAME}|$constructor|$1';
  expect(expandEnvVars(text, buildEnvFromPayload('Stop', payload))).toBe('\\$PATH \\"x\\"||$1');
  expect(expandEnvVars(`${text}$PATH`, buildWebhookEnv('Stop', payload))).toBe('$PATH "x"||$1');
});

it('keeps the shape of a body, and the keys of the process off the disk', () => {
  const action = { type: 'webhook' as const, url: 'http://a/$VELTO_WH_KEY', body: { list: ['$NAME', 1] } };
  const variables = { NAME: '"],"admin":["yes', VELTO_WH_KEY: 'secret', UNUSED: 'x' };
  expect(expandWebhookAction(action, variables).body).toEqual({ list: [variables.NAME, 1] });
  expect(pickUsedVariables(action, variables)).toEqual({ NAME: variables.NAME });
});

it('finds the names that a prompt mentions', () => {
  const { mentions } = parsePromptReferences('@weather (@Daily-Standup) a@b @my_skill @9lives @weather');
  expect(mentions).toEqual(['weather', 'daily-standup', 'my']);
});

it("names our session, not the agent's own", () => {
  const payload = { ...base, sessionId: 'ours', data: { session_id: 'theirs' } };
  expect(buildWebhookEnv('Stop', payload).VELTO_SESSION_ID).toBe('ours');
});
