/*
 * Checks how a saved task spec becomes the editor's form and is built back, and how an agent's
 * plan is merged into what the user has typed. Most cases start from one spec, turn it into a form
 * or rows, change those, and compare the built nodes. Rows point to each other by uid, while the
 * spec names nodes by id, so many of the expectations concern that translation.
 */
import { TaskSpecSchema } from '@velto/shared/tasks/spec';
import { expect, test } from 'vitest';
import { canDependOn } from '../../../lib/step-graph.ts';
import {
  buildSpec,
  EMPTY_FORM,
  lacksPrompt,
  newSubtask,
  specToForm,
  takePlan,
  tellResult,
  untoldResults,
} from './task-spec-form.ts';

/**
 * The gate waits for a node that is listed after it, so its edge survives only if all uids are
 * drawn before any edge is translated.
 */
const SPEC = TaskSpecSchema.parse({
  id: 'ship',
  title: 'Another title',
  goal: 'Ship it',
  token_budget: 5000,
  max_parallel: 2,
  max_iterations: 0,
  params: [{ name: 'tag', default: '' }],
  outputs: { notes: '${nodes.audit.output}' },
  nodes: [
    { id: 'gate', title: 'Gate', kind: 'approval', depends_on: ['audit'] },
    { id: 'audit', title: 'Look', prompt: ' Look\n', model: 'm', loop: { until: 'true', max: 3 }, labels: [] },
    { id: 'send', title: 'Send', prompt: 'Send', approval: true, when: 'params.tag', depends_on: ['gate', 'audit'] },
  ],
});

test('gates, loops, guards and budgets pass through the form', () => {
  const form = specToForm(SPEC);
  expect(form.subtasks.some(lacksPrompt)).toBe(false);
  // The untrimmed prompt and the zero for max_iterations must both come back as they were.
  expect(TaskSpecSchema.parse(buildSpec(form, new Map()))).toEqual(SPEC);
});

test('new rows give way to carried ids, and edges to deleted rows go', () => {
  const form = specToForm(SPEC);
  // The slice drops the gate, whose uid the last row still lists as a dependency. A new row titled
  // "Audit" would take the id that prompts already refer to, so it gets "audit-2", and a title
  // that yields no slug falls back to "node".
  const subtasks = [{ ...newSubtask(), title: 'Audit' }, { ...newSubtask(), title: '計画' }, ...form.subtasks.slice(1)];
  expect(buildSpec({ ...form, subtasks }, new Map([['m', 'paid']])).nodes).toMatchObject([
    { id: 'audit-2' },
    { id: 'node-2' },
    { id: 'audit', llmConnection: 'paid' },
    { id: 'send', depends_on: ['audit'] },
  ]);
});

test('the result of another row is put into the prompt under an id that its title no longer changes', () => {
  const [draft, review] = ['Draft', 'Review'].map((title) => ({ ...newSubtask(), title, prompt: title }));
  const rows = [draft!, { ...review!, dependsOn: [draft!.uid] }];
  expect(untoldResults(rows, rows[1]!)).toEqual([{ uid: draft!.uid, reference: '${nodes.draft.output}' }]);
  // This fixes the id "draft" on the upstream row, so the later title "Letter" can't break the
  // reference in the prompt.
  const [renamed, told] = tellResult(rows, review!.uid, draft!.uid);
  const after = [{ ...renamed!, title: 'Letter' }, told!];
  expect(untoldResults(after, told!)).toEqual([]);
  expect(buildSpec({ ...EMPTY_FORM, subtasks: after }, new Map()).nodes).toMatchObject([
    { id: 'draft', title: 'Letter' },
    { prompt: 'Review\n\n${nodes.draft.output}' },
  ]);
});

test('no edge closes a loop', () => {
  const rows = specToForm(SPEC).subtasks;
  // The rows are gate, audit and send. The gate can't wait for itself, nor for send, which already
  // waits for it.
  expect(rows.map(({ uid }) => canDependOn(rows, rows[0]!.uid, uid))).toEqual([false, true, false]);
});

test.each([
  ['', undefined],
  ['x', undefined],
  ['0', 0],
  ['2.7', 2],
  ['-4', 0],
  ['25', 10],
])('repair attempts %j are saved as %s', (maxRepairs, saved) => {
  expect(buildSpec({ ...EMPTY_FORM, maxRepairs }, new Map()).max_iterations).toBe(saved);
});

test.each([
  ['safe', 'safe', [undefined, 'safe']],
  [undefined, 'allow-all', ['allow-all', 'safe']],
] as const)('a plan lets no step do more than the user chose: %s', (chosen, mode, ofNodes) => {
  const nodes = (['allow-all', 'safe'] as const).map((permissionMode) => ({
    ...SPEC.nodes[1]!,
    id: permissionMode,
    permissionMode,
  }));
  // The plan asks for the widest mode by default. With "safe" chosen, that default and the wider
  // node mode are both refused; with nothing chosen, the ceiling is "allow-all" and both pass.
  const plan = { ...SPEC, defaults: { permissionMode: 'allow-all' as const }, nodes };
  const { permissionMode, subtasks } = takePlan({ ...EMPTY_FORM, permissionMode: chosen }, plan);
  expect([permissionMode, subtasks.map(({ extra }) => extra?.permissionMode)]).toEqual([mode, ofNodes]);
});

test('a plan leaves what the user wrote, and fills in the rest', () => {
  const written = { goal: 'Ship it by Friday, and tell Ana', acceptanceCriteria: 'Ana knows' };
  const first = takePlan({ ...EMPTY_FORM, ...written }, SPEC);
  expect(first).toMatchObject({ ...written, title: 'Another title', maxRepairs: '0' });
  const next = { ...SPEC, title: 'A third title', acceptance_criteria: 'It is out' };
  // The title still equals that of the plan before, so it is replaced. The goal differs from it
  // and stays, and blank criteria count as unwritten.
  const second = takePlan({ ...first, acceptanceCriteria: ' ' }, next, SPEC);
  expect(second).toMatchObject({ title: 'A third title', goal: written.goal, acceptanceCriteria: 'It is out' });
});
