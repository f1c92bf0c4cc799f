/*
 * Runs the three validators over small configurations and checks the exact errors and warnings
 * they give. `one` builds a file with a single matcher, which `errorsOf` passes on as an object
 * and `warningsOf` as JSON text, so both ways in are covered. The last test needs a real workspace
 * on disk, because flows, labels and connections are looked up there.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it, vi } from 'vitest';
import { addLlmConnection } from '../config/llm/llm-connection-store.ts';
import { ensureFirstWorkspace } from '../config/first-run.ts';
import { validateAutomations, validateAutomationsConfig, validateAutomationsContent } from './validation.ts';

beforeEach(() => {
  // Silences the console for each test, so what the code prints there does not mix with the
  // results.
  vi.spyOn(console, 'warn').mockReturnValue();
});

const prompt = { type: 'prompt', prompt: 'Go' };
/**
 * The matcher is spread last, so its own `actions` replace the default prompt; every other row
 * gets one valid action and can fail only for the field it sets.
 */
const one = (event: string, matcher: object) => ({ automations: { [event]: [{ actions: [prompt], ...matcher }] } });
const errorsOf = (content: unknown) => validateAutomationsConfig(content).errors;
/**
 * Puts the path before the message, so one string shows both where a warning points and what it
 * says.
 */
const warningsOf = (content: unknown) =>
  validateAutomationsContent(JSON.stringify(content)).warnings.map(({ path, message }) => `${path}: ${message}`);

/**
 * Wraps a time condition in `depth` layers of `not`. `nested(7)` is therefore eight levels deep
 * and passes, while `nested(8)` has nine and goes over the limit.
 */
const nested = (depth: number): object =>
  depth === 0 ? { condition: 'time', after: '09:00' } : { condition: 'not', conditions: [nested(depth - 1)] };

// Each row holds a file and one pattern for each error it must give, in order; an empty list means
// that the file is valid. Rows next to each other often mark the two sides of a limit, such as a
// matcher of 500 characters and one of 501.
it.each([
  [{}, []],
  [{ version: '2' }, [/^version: /]],
  [{ automations: { LabelAdd: {} } }, [/^automations\.LabelAdd: /]],
  [{ automations: { Nonsense: [{ actions: [] }] } }, [/: At least one action required$/]],
  [one('LabelAdd', { actions: [{ type: 'prompt', prompt: '' }] }), [/actions\.0\.prompt: Prompt cannot be empty$/]],
  [one('LabelAdd', { actions: [{ type: 'webhook', url: 'ftp://a' }] }), [/\.url: URL must be a valid http/]],
  [one('LabelAdd', { actions: [{ type: 'webhook', url: '${HOST}/x' }] }), []],
  [one('PreToolUse', { actions: [{ type: 'deny', reason: 'x'.repeat(501) }] }), [/at most 500 characters/]],
  [one('LabelAdd', { actions: [{ type: 'air', canvas: 'a', group: '' }] }), [/: An air action needs a group$/]],
  [one('LabelAdd', { actions: [{ type: 'command', anything: 1 }] }), []],
  [one('LabelAdd', { telegramTopic: 'x'.repeat(129) }), [/telegramTopic/]],
  [one('LabelAdd', { conditions: [{ condition: 'state', field: 'a', value: null }] }), []],
  [one('LabelAdd', { conditions: [{ condition: 'state', field: 'a' }] }), [/at least one operator/]],
  [one('LabelAdd', { conditions: [{ condition: 'state', field: 'a', value: 1, contains: 'b' }] }), [/exactly one/]],
  [one('LabelAdd', { conditions: [{ condition: 'time', after: '7:30' }] }), [/Must be HH:MM format$/]],
  [
    one('LabelAdd', { conditions: [{ condition: 'time', after: '24:00' }] }),
    [/^[^:]+\[0\]\.after: Invalid time value/],
  ],
  [one('LabelAdd', { conditions: [nested(7)] }), []],
  [one('LabelAdd', { conditions: [nested(8)] }), [/maximum depth of 8$/]],
  [one('SchedulerTick', { cron: '0 9 * * 1-5', timezone: 'Europe/Budapest' }), []],
  [one('SchedulerTick', { cron: '61 * * * *' }), [/Invalid cron expression/]],
  [one('SchedulerTick', { timezone: 'Mars/Base' }), [/Invalid timezone: Mars\/Base$/]],
  [one('LabelAdd', { matcher: 'a'.repeat(500) }), []],
  [one('LabelAdd', { matcher: '('.repeat(501) }), [/too long \(501 chars, max 500\)$/]],
  ...['(a+)+', '([a-z]+)+', '(.*)+', '(x|y)*', 'a{1}(b|c){2}', '.*.*', '\\(a+\\)+'].map(
    (matcher): [object, RegExp[]] => [one('LabelAdd', { matcher }), [/ReDoS/]],
  ),
  ...['(a+)?', 'a.*b.+c'].map((matcher): [object, RegExp[]] => [one('LabelAdd', { matcher }), []]),
])('%j', (content, expected) => {
  // Comparing whole arrays makes an unexpected extra error fail the row too, not only a missing
  // one.
  expect(errorsOf(content)).toEqual(expected.map((pattern) => expect.stringMatching(pattern)));
});

it('gathers the automations of an event under its current name', () => {
  const named = (name: string) => ({ name, actions: [prompt] });
  const { config } = validateAutomationsConfig({
    automations: { TodoStateChange: [named('a')], Nonsense: [named('b')], SessionStatusChange: [named('c')] },
    settings: { maxAutomationDepth: 50 },
  });
  // The matcher from the old name comes first and the other follows it, so neither replaces the
  // other. A depth of 50 is lowered to 5 instead of being refused.
  expect(config).toMatchObject({
    automations: { SessionStatusChange: [{ name: 'a' }, { name: 'c' }] },
    settings: { maxAutomationDepth: 5 },
  });
  // `toMatchObject` lets additional keys pass, so this line is what proves that the unknown event
  // and the old name are gone.
  expect(Object.keys(config!.automations)).toEqual(['SessionStatusChange']);
});

it('warns of what is probably not meant', () => {
  // The unknown event is dropped before the matchers are counted, which leaves nothing configured
  // although the file has one.
  expect(warningsOf(one('Nonsense', {}))).toEqual(['automations: No automations configured']);
  expect(warningsOf(one('TodoStateChange', {}))).toEqual([
    "automations.TodoStateChange: Event 'TodoStateChange' has been renamed to 'SessionStatusChange'. The old name still works but is deprecated.",
  ]);
  // Only the number of warnings is fixed here, so their wording may change freely.
  expect(
    warningsOf(one('ExternalEvent', { matcher: '', cron: '* * * * *', permissionMode: 'allow-all' })),
  ).toHaveLength(3);
  expect(warningsOf(one('PostToolUse', { actions: [{ type: 'deny' }] }))[0]).toContain('has nothing to stop');
});

it('knows the labels, flows and connections of the workspace', () => {
  freshConfigFolder();
  const { rootPath } = ensureFirstWorkspace()!;
  addLlmConnection({ slug: 'mine', name: 'Mine', providerType: 'anthropic', authType: 'api_key', models: ['m/one'] });
  mkdirSync(join(rootPath, 'flows', 'weekly'), { recursive: true });
  // An empty file is enough for this check: the flow has to exist, and its content is not judged.
  writeFileSync(join(rootPath, 'flows', 'weekly', 'flow.yaml'), '');
  // Each group mixes a known name with others: "weekly" passes without a word, "$FLOW" gives a
  // warning and "gone" an error. The model "one" is accepted for the listed "m/one", whereas "two"
  // only earns a warning.
  const actions = [
    ...['weekly', '$FLOW', 'gone'].map((flow) => ({ type: 'flow', flow })),
    ...['one', 'two'].map((model) => ({ ...prompt, llmConnection: 'mine', model })),
    { ...prompt, llmConnection: 'gone' },
  ];
  // The warning names just "nowhere", so the value after the "::" plays no part in looking up the
  // label.
  const content = one('LabelAdd', { labels: ['nowhere::1'], actions });
  writeFileSync(join(rootPath, 'automations.json'), JSON.stringify(content));
  const { errors, warnings } = validateAutomations(rootPath);
  expect(errors.map(({ message }) => message)).toEqual([
    'Flow "gone" does not exist in this workspace',
    'LLM connection "gone" not found in config',
  ]);
  expect(warnings.map(({ message }) => message)).toEqual([
    'Label "nowhere" does not exist in workspace',
    'Flow "$FLOW" is a variable template — it can only be checked once expanded at runtime',
    'Model "two" may not be available on connection "mine" (anthropic)',
  ]);
});
