/*
 * Runs the plan functions against a real temporary folder that is made before and removed after
 * each test. One shared plan goes through the whole path: rendered as Markdown, parsed back, saved
 * under a name made from day and title, then listed, loaded and deleted. The expected Markdown is
 * written out in full, so a change of the format shows up here first.
 */
import { mkdtempSync, rmSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  deletePlanFile,
  formatPlanAsMarkdown,
  generatePlanFileName,
  getMostRecentPlanFile,
  listPlanFiles,
  loadPlanFromFile,
  parsePlanFromMarkdown,
  savePlanToFile,
} from './plans.ts';
import type { Plan } from './plans.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-plans-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const plan: Plan = {
  id: 'p',
  title: 'Tidy the: notes?',
  state: 'executing',
  context: 'Two\n\nparagraphs',
  steps: [
    { id: 'a', description: 'Read', status: 'completed', details: 'Grep' },
    { id: 'b', description: 'Write', status: 'in_progress' },
    { id: 'c', description: 'Check', status: 'pending' },
  ],
  refinementRound: 1,
  refinementHistory: [{ round: 1, feedback: 'Shorter', questions: ['Why?', 'When?'] }],
  createdAt: 0,
  updatedAt: 1000,
};

test('the file reads well, and what matters reads back', () => {
  const text = formatPlanAsMarkdown(plan);
  expect(text).toBe(`# Tidy the: notes?

**Status:** executing
**Created:** 1970-01-01T00:00:00.000Z
**Updated:** 1970-01-01T00:00:01.000Z

## Summary

Two

paragraphs

## Steps

- [x] Read
  - Tools: Grep
- [ ] Write *(in progress)*
- [ ] Check

## Refinement History

### Round 1
**Feedback:** Shorter
**Questions:** Why?, When?
`);
  // Step ids are not in the text, so parsing numbers the steps by position, and the plan's own id
  // is the one handed in.
  expect(parsePlanFromMarkdown(text, 'q')).toMatchObject({
    id: 'q',
    title: plan.title,
    state: 'executing',
    context: plan.context,
    steps: [
      { id: 'step-1', description: 'Read', status: 'completed' },
      { id: 'step-2', description: 'Write', status: 'in_progress' },
      { id: 'step-3', description: 'Check', status: 'pending' },
    ],
  });
  // Without a heading the title falls back to a fixed one, and a state that is not known becomes
  // 'ready'.
  expect(parsePlanFromMarkdown('**Status:** paused', 'q')).toMatchObject({ title: 'Untitled Plan', state: 'ready' });
});

test('files are named by day and title, numbered when taken', () => {
  const day = new Date().toISOString().slice(0, 10);
  const save = () => basename(savePlanToFile(root, 's', plan));
  expect([save(), save()]).toEqual([`${day}-tidy-the-notes.md`, `${day}-tidy-the-notes-2.md`]);
  expect(generatePlanFileName({ title: '' }, root)).toBe(`${day}-untitled`);
  // This title is not empty, so 'untitled' does not step in, yet the slug loses all four
  // characters.
  expect(generatePlanFileName({ title: '::??' }, root)).toBe(`${day}-`);
  // The cut at 40 characters falls just behind the hyphen, which is then dropped too: 39 letters
  // remain.
  expect(generatePlanFileName({ title: `${'a'.repeat(39)} ${'b'.repeat(20)}` }, root)).toBe(`${day}-${'a'.repeat(39)}`);
});

test('plans list newest first, load and go', () => {
  expect(getMostRecentPlanFile(root, 's')).toBeNull();
  savePlanToFile(root, 's', plan, 'new');
  // Written last but dated one second after the epoch, so the order must come from the file times.
  utimesSync(savePlanToFile(root, 's', plan, 'old'), 1, 1);
  expect(listPlanFiles(root, 's').map(({ name }) => name)).toEqual(['new', 'old']);
  expect(loadPlanFromFile(root, 's', 'new')).toMatchObject({ id: 'new', title: plan.title });
  expect([deletePlanFile(root, 's', 'new'), deletePlanFile(root, 's', 'new')]).toEqual([true, false]);
  expect(() => savePlanToFile(root, 's', plan, '../../config')).toThrow('Invalid plan file name');
});
