/*
 * Tests the parts that a flow passes through: the built-in catalog, the folder names, the order of
 * steps, the errors of a broken file, the typing of params and the reading of replies. Most cases
 * call one function with a small text and compare what it gives; only the folder test touches the
 * disk itself.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, test } from 'vitest';
import { CATALOG_FLOWS } from '../catalog/built-in/flows.ts';
import { flowFolders } from './folders.ts';
import { parseAcceptance, readOutputContract } from './replies.ts';
import { materializeStepDeps } from './spec.ts';
import { parseFlowFile } from './storage.ts';
import { validateFlowInput } from './validation.ts';
import { resolveParams } from './values.ts';

test.each(CATALOG_FLOWS)('the built-in flow $slug is sound', ({ flow }) => {
  expect(validateFlowInput(flow)).toMatchObject({ errors: [], warnings: [] });
});

test('a flow that a full drive had no room for leaves its name free', () => {
  const root = freshConfigFolder();
  // A folder without its spec file is what a failed first write leaves behind. Once the spec is
  // there, even an empty one, the name is taken and the next flow gets "report-2".
  mkdirSync(join(root, 'flows/report'), { recursive: true });
  expect(flowFolders.slugFor(root, 'report')).toBe('report');
  flowFolders.writeSpec(root, 'report', '');
  expect(flowFolders.slugFor(root, 'report')).toBe('report-2');
});

test('steps run in file order unless one says something of its order', () => {
  const a = { id: 'a', prompt: 'A' };
  const b = { id: 'b', prompt: 'B' };
  // Without any `depends_on`, `b` waits for `a`. An empty list on `a` is enough to end this for
  // `b` as well, which then waits for nothing.
  expect(materializeStepDeps({ steps: [a, b] }).get('b')).toEqual(new Set(['a']));
  expect(materializeStepDeps({ steps: [{ ...a, depends_on: [] }, b] }).get('b')).toEqual(new Set());
});

test.each([
  ['[a,\nb: : c', /^line \d+: Invalid YAML: /],
  ['&self [*self]', 'root: Invalid YAML: a value contains itself'],
  [
    '[{id: a, prompt: A}, {id: b, prompt: "${steps.a.output.x}"}]',
    /^steps.b.prompt: \$\{nodes.a.output.x\} reads field "x"/,
  ],
  ['[{id: a, prompt: A, permissionMode: ask}]', /^steps.a.permissionMode: /],
])('a broken file names place and reason: %j', (steps, expected) => {
  const [error] = parseFlowFile(`id: f\ntitle: F\ndescription: D\nsteps: ${steps}`).errors;
  expect(`${error?.path}: ${error?.message}`).toMatch(expected);
});

// In order: the last block wins and its "2" becomes a number; a block in another language is
// passed over; without fences the last object is found, despite the brace in its text; fences
// inside a JSON text don't end the block; null does not satisfy a required field.
test.each([
  ['```json\n{"n": 1}\n```\n```\n{"n": "2"}\n```', { params: { n: 2 } }],
  ['```js\nlet a = {}\n```\n```json\n{"n": 3}\n```', { params: { n: 3 } }],
  ['So {"t": "a\\"}", "n": 4} it is', { params: { n: 4 } }],
  ['```json\n{"t": "Run:\\n```sh\\nls\\n``` now", "n": 5}\n```\n', { params: { n: 5 } }],
  ['{"n": null}', { failure: { words: 'output contract not satisfied — "n" is required but was null' } }],
])('the fields of %j', (reply, expected) => {
  expect(readOutputContract(reply, [{ name: 'n', type: 'number', required: true }])).toMatchObject(expected);
});

test('params are typed, and all their problems are told', () => {
  const params = [
    { name: 'n', type: 'number', default: '3' },
    { name: 'on', type: 'boolean', required: true },
  ] as const;
  // Null counts as not given, so the default applies, and it is typed like any value: "3" becomes
  // 3.
  expect(resolveParams({ params }, { n: null, on: ' TRUE' })).toEqual({ ok: true, params: { n: 3, on: true } });
  expect(resolveParams({ params }, { x: 1 })).toMatchObject({
    error: '"on" is required; "x" is not a param of this flow',
  });
});

test('a judge has to answer each criterion', () => {
  // The entry belongs to "one" by its position, not by its wording. The text "true" is not the
  // boolean, and 100.5 rounds to 101, which is out of range and left out.
  const answer = '{"results": [{"criterion": "other", "met": "true", "score": 100.5}]}';
  expect(parseAcceptance(answer, ['one'])).toEqual([{ criterion: 'one', met: false }]);
  expect(parseAcceptance(answer, ['one', 'two'])).toBeUndefined();
});
