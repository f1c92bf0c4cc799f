/*
 * Holds several kinds of named things to one limit on the length of a name. Each case gives a
 * function that sends a name through the code that reads or makes such a thing and returns what
 * came out, so a single test body serves them all.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { emptyCanvas } from '../air/spec.ts';
import { toCanvas } from '../air/storage/canvas-record.ts';
import { deriveAutomationName } from '../automations/name.ts';
import { createColleague } from '../colleagues/storage.ts';
import { parseFlowSpec } from '../flows/spec.ts';
import { parseTaskSpec } from '../tasks/spec.ts';

/**
 * Needs a folder to create the colleague in, which is removed when the test ends, also when it
 * fails.
 */
function colleagueName(name: string) {
  const root = mkdtempSync(join(tmpdir(), 'names-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  return createColleague(root, { name }).name;
}

test.each<[what: string, nameOf: (name: string) => string | undefined]>([
  ['a colleague', colleagueName],
  ['a canvas', (name) => toCanvas({ ...emptyCanvas(0), name }, 'a', 0).name],
  ['an automation', (name) => deriveAutomationName('SchedulerTick', { name, actions: [] })],
  [
    'a flow',
    (title) => parseFlowSpec({ id: 'a', title, description: '', steps: [{ id: 'a', prompt: 'x' }] }).data?.title,
  ],
  ['a task', (title) => parseTaskSpec({ id: 'a', title, goal: 'x', nodes: [{ id: 'a', prompt: 'x' }] }).data?.title],
])('an endless name of %s ends where it is read, since drawing it would stall every window', (_what, nameOf) => {
  expect(nameOf('Ada')).toBe('Ada');
  // One letter under 100,000 combining accents: 100,001 characters to count, though a reader sees
  // a single one.
  expect(nameOf(`a${'\u0301'.repeat(100_000)}`)).toHaveLength(2000);
});
