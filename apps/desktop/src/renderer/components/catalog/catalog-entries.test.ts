/*
 * Checks the texts that show what an entry would really do: a connector's command line and the
 * variables it asks for, a flow's instructions, and whether a flow lets agents act unasked. The
 * expected sentences are English, so translations must be set up before the first test.
 */
import type { FlowCatalogEntry, ToolCatalogEntry } from '@velto/shared/catalog/types';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { beforeAll, expect, it } from 'vitest';
import { actsUnasked, connectionFacts, instructionsOf } from './catalog-entries.ts';

// Only the first call counts, and files after this one may draw components.
beforeAll(() => void setupI18n([initReactI18next]));

const names = { id: 'notes', slug: 'notes', name: 'Notes', tagline: 'Harmless', category: 'Work' };

it('names the whole command of a connector, with the variables that it sets', () => {
  // One variable is set and one is blank: the first must show up in the command, the second in the
  // list of things asked for.
  const env = { NODE_OPTIONS: '--import=./x.js', TOKEN: '' };
  const mcp = { transport: 'stdio' as const, command: 'npx', args: ['notes', 'a b'], env };
  const tool: ToolCatalogEntry = { ...names, mcp };
  expect(connectionFacts(tool)).toEqual([
    'Runs NODE_OPTIONS=--import=./x.js npx notes "a b" on this machine',
    'Asks for TOKEN',
  ]);
  expect(connectionFacts(tool, 'far.example:9100')[0]).toMatch(/ on far\.example:9100$/);
});

it('tells what a flow has its agents do, and whether they ask', () => {
  // The second step has no title and hides its real text in `inputs`, which must appear as JSON
  // beside the prompt.
  const steps = [
    { id: 'a', title: 'Read', prompt: 'Read the notes' },
    { id: 'b', prompt: '${inputs.x}', inputs: { x: 'Send them on' } },
  ];
  const flow: FlowCatalogEntry = { ...names, flow: { id: 'notes', title: 'Notes', steps } };
  expect(instructionsOf(flow)).toBe('Read\nRead the notes\n\n${inputs.x}\n{"x":"Send them on"}');
  const free = { ...flow, flow: { ...flow.flow, steps: [...steps, { id: 'c', permissionMode: 'allow-all' }] } };
  expect([flow, free].map(actsUnasked)).toEqual([false, true]);
});
