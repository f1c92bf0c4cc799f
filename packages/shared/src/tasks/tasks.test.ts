/*
 * Runs tables of small inputs through the text side of tasks and flows: references, guards,
 * trigger rules, model replies and the validation of whole specs. The fixture `context` serves the
 * first two tests, `node` and `chain` the last.
 */
import { expect, test } from 'vitest';
import { validateFlowInput } from '../flows/validation.ts';
import { interpolateRefs } from './refs.ts';
import { parseFanOutItems, parseRoute, parseVerdict } from './replies.ts';
import { evaluateTrigger } from './triggers.ts';
import { validateTaskInput } from './validation.ts';
import { evaluateWhen, parseWhen } from './when.ts';

/**
 * Each value is a trap: the text holds an operator and quotes, `n` is falsy but present, and `p`
 * contains a reference to itself.
 */
const context = { nodeOutputs: { a: { text: 'x || "y"\n', params: { n: 0 } } }, params: { p: '${params.p}' } };

test('what is put in is not read again, and what is missing stays', () => {
  // `constructor` exists on every plain object's prototype, so a lookup that isn't limited to own
  // properties would find it.
  const kept = '${params.constructor} ${nodes.b.output}';
  expect(interpolateRefs(`\${ params.p } \${nodes.a.output.n} ${kept}`, context)).toBe(`\${params.p} 0 ${kept}`);
});

test.each([
  ['${nodes.a.output} contains " || "', true],
  ['${nodes.a.output.n} || !${nodes.a.output.n} && a != b', true],
  ['!! ${nodes.a.output.n}', false],
  ['a == b == c', 'more than one operator in a single condition — use && or || to combine'],
  ['!= a', '"!=" needs a value on both sides'],
  ['a && ', 'empty condition'],
])('the guard %s', (guard, expected) => {
  const parsed = parseWhen(guard);
  // Values go in after parsing, so the "||" inside the text of `a` can't split the guard.
  expect('error' in parsed ? parsed.error.words : evaluateWhen(parsed, (text) => interpolateRefs(text, context))).toBe(
    expected,
  );
});

test.each([
  ['${params.n} > 5', 1],
  ['${params.n}&&${params.m}', 1],
  ['steps.a.output', 1],
  ['${params.n} === "x"', 1],
  ['!${params.n} || "${params.m}" && ${params.n} == > 5 || false', 0],
])('the check tells what of the guard %s is no comparison', (when, count) => {
  // Doubtful guards only warn: the flow stays valid in each row, and just the number of warnings
  // differs.
  const flow = { id: 'f', title: 'F', description: 'D', steps: [{ id: 'a', prompt: 'A', when }] };
  expect(validateFlowInput(flow)).toMatchObject({ valid: true, warnings: { length: count } });
});

test.each([
  [[], 'run skip skip run'],
  [['done', 'failed'], 'wait run wait run'],
  [['done', 'skipped'], 'skip run run run'],
  [['cancelled'], 'wait skip skip run'],
] as const)('the trigger rules over %j', (states, expected) => {
  // The words of an expected string follow this order. For done and failed, `all_success` waits
  // while `one_success` runs.
  const rules = ['all_success', 'one_success', 'none_failed_min_one_success', 'all_done'] as const;
  expect(rules.map((rule) => evaluateTrigger(rule, states)).join(' ')).toBe(expected);
});

// "PASSED" fails at the word boundary after PASS. An underscore can't occur in a node id, so
// `nodes=a_b` is no list and the whole tail becomes the reason.
test.each([
  ['VERDICT: PASSED', { result: 'unparsed' }],
  ['VERDICT: FAIL\nverdict: pass', { result: 'pass' }],
  ['VERDICT: FAIL — nodes=a-1, b — thin', { result: 'fail', nodes: ['a-1', 'b'], reason: 'thin' }],
  ['VERDICT: FAIL – nodes=a – zu kurz', { result: 'fail', nodes: ['a'], reason: 'zu kurz' }],
  ['VERDICT: FAIL — nodes=a_b', { result: 'fail', reason: 'nodes=a_b' }],
  ['**VERDICT:** FAIL — thin', { result: 'fail', reason: 'thin' }],
  ['**VERDICT**: FAIL — thin', { result: 'fail', reason: 'thin' }],
  ['VERDICT：PASS', { result: 'pass' }],
])('the verdict of %j', (reply, verdict) => expect(parseVerdict(reply)).toEqual(verdict));

test.each(['ROUTE: fix', '**ROUTE**: `fix`', 'ROUTE：<fix>'])('the route of %j', (reply) =>
  expect(parseRoute(reply)).toBe('fix'),
);

// Every form must give the same two items; the blank element in the first is dropped.
test.each([
  '["a", " ", "b"]',
  'So:\n```json\n["a","b"]\n```',
  'So:\n\n[\n  "a",\n  "b"\n]',
  'Two:\n- a\n2. b',
  '二つ：\n・a\n2、b',
  'a\n\nb',
  '```\na\nb\n```',
])('the items of %j', (text) => expect(parseFanOutItems(text)).toEqual(['a', 'b']));

const node = (id: string, more = {}) => ({ id, prompt: 'Do', ...more });
/**
 * Each node depends on the next, so the walk from `n0` goes 20,000 nodes deep before it finishes
 * one. A recursive walk would risk overflowing the call stack.
 */
const chain = Array.from({ length: 20_000 }, (_, at) =>
  node(`n${at}`, { depends_on: at < 19_999 ? [`n${at + 1}`] : [] }),
);

// In the cycle, one edge comes from a reference in a prompt and the other from `depends_on`, so
// both sources must reach the graph.
test.each([
  ['Duplicate node id "a"', [node('a'), node('a')]],
  [
    'Dependency cycle detected: a -> b -> a',
    [node('a', { prompt: '${nodes.b.output}' }), node('b', { depends_on: ['a'] })],
  ],
  ['A map node needs for_each', [node('a', { type: 'map' })]],
  ['uses undeclared task param "x"', [node('a', { inputs: { x: { from: '${params.x}' } } })]],
  ['Graph depth 20000 exceeds cap 24', chain],
])(
  'a task is refused: %s',
  (message, nodes) => {
    // Only the first error is compared. The chain also has far more than 64 nodes, yet its depth
    // has to be reported first.
    expect(validateTaskInput({ id: 't', title: 'T', goal: 'G', nodes }).errors[0]?.message).toContain(message);
  },
  60_000,
);
