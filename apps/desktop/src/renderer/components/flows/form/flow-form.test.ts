/*
 * Checks that a flow keeps its meaning on the way from spec to form and back, and that edits to
 * the form move only the edges and names they should. The helpers open a spec, build it again,
 * pass it through JSON and parse the result. Flows are compared by their resolved dependencies,
 * since the form writes out an order that a file may leave implied.
 */
import { CATALOG_FLOWS } from '@velto/shared/catalog/built-in/flows';
import { FlowSpecSchema, materializeStepDeps, type FlowSpec } from '@velto/shared/flows/spec';
import { expect, test } from 'vitest';
import { blankForm, buildFlowSpec, graphOfSteps, openSpec, type FlowForm } from './flow-form.ts';
import { dependencyCandidates, removeRow } from '../../../lib/step-graph.ts';
import { applyOrder } from './step-order.ts';
import { whenDraftFromString, whenDraftToString } from './when-draft.ts';

const flowOf = (steps: object[], more = {}) =>
  FlowSpecSchema.parse({ id: 'f', title: 'F', description: 'D', steps, ...more });
/**
 * JSON drops keys whose value is undefined, so the schema sees what the saved text would hold.
 */
const save = (form: FlowForm) => FlowSpecSchema.parse(JSON.parse(JSON.stringify(buildFlowSpec(form))));
const edgesOf = (spec: FlowSpec) =>
  Object.fromEntries([...materializeStepDeps(spec)].map(([id, upstream]) => [id, [...upstream].toSorted()]));
/**
 * `PLAIN` names no dependencies, but comes back with "b" waiting for "a" in writing. Only the
 * resolved edges of the two are equal.
 */
const meaningOf = (spec: FlowSpec) => ({
  ...spec,
  steps: spec.steps.map((step) => ({ ...step, depends_on: edgesOf(spec)[step.id] })),
});

const PLAIN = flowOf(['a', 'b', 'c'].map((id) => ({ id, prompt: id })));
/**
 * Mixes fields the form holds with ones it merely carries, such as `timeout`, `retry` and
 * `retention`. The spaces around the first prompt and its empty `sources` have to survive too.
 */
const BY_HAND = flowOf(
  [
    { id: 'fetch', prompt: ' ${params.week} ', timeout: 120, sources: [], attachments: ['/w/list.md'] },
    { id: 'aside', prompt: 'Waits for nothing' },
    {
      id: 'report',
      kind: 'synthesize',
      prompt: '${steps.fetch.output}',
      when: '${steps.fetch.output} != ""',
      retry: { limit: 1 },
      outputs: [{ name: 'verdict', type: 'enum', enum: ['go', 'stop'], description: 'What next' }],
    },
  ],
  {
    revision: 4,
    concurrency: 'single',
    retention: 20,
    sources: ['tickets'],
    params: [
      { name: 'week', required: true },
      { name: 'depth', type: 'number', default: 3 },
    ],
    outputs: [{ name: 'verdict', from: '${steps.report.output.verdict}', required: true }],
  },
);

test.each([
  ['steps in the order of the file', PLAIN],
  [
    'steps side by side',
    flowOf([
      { id: 'a', prompt: 'a' },
      { id: 'b', prompt: 'b', depends_on: [] },
    ]),
  ],
  ['a flow written by hand', BY_HAND],
  [
    'a step with a model of its own on the connection of its flow',
    flowOf([{ id: 'a', prompt: 'a', model: 'small' }], { defaults: { model: 'large', llmConnection: 'work' } }),
  ],
  ...CATALOG_FLOWS.map(({ slug, flow }): [string, FlowSpec] => [slug, FlowSpecSchema.parse(flow)]),
])('saved unchanged, %s means the same', (_name, spec) => {
  expect(meaningOf(save(openSpec(spec)))).toEqual(meaningOf(spec));
});

// The last guard is incomplete on purpose: text that can't be split into conditions must come back
// unchanged as well.
test.each([
  '${steps.a.output} == "all good" && !${steps.b.output} || ${steps.a.output} contains "x"',
  '${steps.a.output} == \'said "yes"\'',
  '${steps.a.output} == "C:\\temp"',
  '${steps.a.output} == ${steps.b.output}',
  '${steps.a.output} ==',
])('the guard %s comes back as it was', (guard) => {
  expect(whenDraftToString(whenDraftFromString(guard))).toBe(guard);
});

test('a step waits for what its prompt refers to, and is not offered to it', () => {
  const { steps } = openSpec(BY_HAND);
  const [fetch, aside, report] = graphOfSteps(steps);
  expect([fetch, aside, report].map((row) => row!.dependsOn)).toEqual([[], [], [fetch!.uid]]);
  // "report" is not offered because it already waits for "fetch", and the choice would close a
  // loop.
  expect(dependencyCandidates([fetch!, aside!, report!], fetch!)).toEqual([aside]);
});

test('a chain follows a drag, offers no loop, and runs side by side without its last edge', () => {
  const form = openSpec(PLAIN);
  const [a, b, c] = form.steps;
  expect(dependencyCandidates(form.steps, a!)).toEqual([]);
  // "c" already waits for "b", which leaves only "a" to offer.
  expect(dependencyCandidates(form.steps, c!)).toEqual([a]);
  expect(edgesOf(save({ ...form, steps: applyOrder(form.steps, [b!, c!, a!]) }))).toEqual({
    b: [],
    c: ['b'],
    a: ['c'],
  });
  // Without "b" no step has a dependency left, and "c" does not move on to "a". The first step is
  // then saved with an empty `depends_on`, or the two would run in sequence.
  expect(edgesOf(save({ ...form, steps: removeRow(form.steps, b!.uid) }))).toEqual({ a: [], c: [] });
});

test('a new step never takes the id of a loaded one, and a new title keeps the id of the flow', () => {
  const form = openSpec(BY_HAND);
  // The new step stands first and would take "fetch" if ids were given out by position. Loaded ids
  // are claimed before that, so it gets "fetch-2".
  const saved = save({
    ...form,
    title: 'Other',
    steps: [{ ...blankForm('Fetch').steps[0]!, prompt: 'New' }, ...form.steps],
  });
  expect([saved.id, ...saved.steps.map(({ id }) => id)]).toEqual(['f', 'fetch-2', 'fetch', 'aside', 'report']);
});

test('a description that only repeats the title follows a new one', () => {
  // `PLAIN.title` is "F": a description "F" is opened as empty and saved as the new title, while
  // "Own" is kept.
  const rename = (description: string) => save({ ...openSpec({ ...PLAIN, description }), title: 'New' }).description;
  expect([rename(PLAIN.title), rename('Own')]).toEqual(['New', 'Own']);
});
