/*
 * Tests how a colleague is made from a chain of blocks and how colleagues are stored on disk. The
 * first test works on a canvas in memory; the others create real folders under a temporary root
 * and remove them when the test ends. Together they fix the rules for ids, which serve both as
 * folder names and inside mentions.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { emptyCanvas, type AirBlock } from '../air/spec.ts';
import { mentionedColleagues } from './briefings.ts';
import { crystallise } from './crystallise.ts';
import { createColleague, deleteColleague, setColleagueAvatar, updateColleague } from './storage.ts';

/**
 * Links the blocks in the order given, with their index as id, and crystallises from the last one.
 * The default prompt is a blank, so a link without a prompt of its own adds no step.
 */
function fromChain(...links: Partial<AirBlock>[]) {
  const plain = { x: 0, y: 0, prompt: ' ', enabled: true, status: 'idle', createdAt: 0 } as const;
  const blocks = links.map((link, at) => ({ ...plain, id: `${at}`, ...link }));
  const edges = blocks.map(({ id }, at) => ({ from: id, to: `${at + 1}` }));
  const canvas = { ...emptyCanvas(0), blocks, edges };
  return crystallise({ canvas, blockId: `${links.length - 1}`, id: 'c', name: 'C', role: '', now: 1 });
}

it('crystallises what takes part in a chain, and a model only where the chain agrees', () => {
  // The muted block adds neither `m2` nor `mail`, which leaves `m1` as the only model. The
  // connections `one` and `two` contradict each other, so none is kept. `review` occurs twice but
  // is listed once, and the third block gives its file without becoming a step.
  const colleague = fromChain(
    { prompt: ' [skill:review] ', model: 'm1', llmConnection: 'one', sources: ['git'] },
    { prompt: 'muted', enabled: false, model: 'm2', sources: ['mail'] },
    { files: ['/notes'], llmConnection: 'two', sources: ['git'] },
    { prompt: '[skill:My Space:write] [skill:review]' },
  );
  expect(colleague).toMatchObject({ model: 'm1', sources: ['git'], skills: ['review', 'write'], files: ['/notes'] });
  expect(colleague.steps).toMatchObject([{ blockId: '0', prompt: '[skill:review]' }, { blockId: '3' }]);
  expect(colleague).not.toHaveProperty('llmConnection');
  expect(() => fromChain({ prompt: 'x', enabled: false })).toThrow('out of context');
  expect(() => fromChain({}, {})).toThrow('nothing to crystallise');
});

it('gives no colleague an id that mentions of another one hold, or that a mention cannot hold', () => {
  const root = mkdtempSync(join(tmpdir(), 'colleagues-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const hire = (name: string) => createColleague(root, { name }).id;
  const [first, second] = [hire('New'), hire('New')];
  // Both are deleted before the next one is created, yet `new` and `new-2` stay taken: an old
  // mention must not point to a newcomer.
  deleteColleague(root, first);
  deleteColleague(root, second);
  expect([first, second, hire('New')]).toEqual(['new', 'new-2', 'new-3']);
  expect(mentionedColleagues(`[colleague:${hire('Ann [Sales]')}] Hello`)).toEqual(['ann-sales']);
});

it('gives each colleague a folder of its own, with one picture', () => {
  const root = mkdtempSync(join(tmpdir(), 'colleagues-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  // The first two names reduce to the same id, so the second gets a number. Nothing usable remains
  // of "..", hence the fallback `colleague`.
  const ids = ['a/b:c.d', 'A b c d', '..'].map((name) => createColleague(root, { name }, 1).id);
  expect(ids).toEqual(['a-b-c-d', 'a-b-c-d-2', 'colleague']);
  // As a path part, ".." would lead out of the folder that holds the colleagues.
  expect(() => deleteColleague(root, '..')).toThrow('not a valid id');

  const choose = (name: string) => setColleagueAvatar(root, 'colleague', join(root, name));
  // Each file contains its own name, so the content shows later which picture was copied.
  for (const name of ['one.PNG', 'two.jpg', 'three.txt']) writeFileSync(join(root, name), name);
  expect(() => choose('three.txt')).toThrow('not a picture');
  expect(() => choose('gone.png')).toThrow('no longer there');
  for (const name of ['one.PNG', 'two.jpg']) choose(name);
  // Choosing the picture already in use must not destroy it, although a new choice replaces the
  // old file.
  const { icon = '' } = choose('colleagues/colleague/avatar.jpg');
  expect(readFileSync(icon, 'utf8')).toBe('two.jpg');
  expect(readdirSync(join(root, 'colleagues', 'colleague')).toSorted()).toEqual(['avatar.jpg', 'colleague.json']);

  // The id and creation time in an update are ignored; 1 is the time passed at creation. An empty
  // icon clears the field.
  const updated = updateColleague(root, 'colleague', { id: 'other', createdAt: 5, icon: '' });
  expect([updated.id, updated.createdAt, updated.icon]).toEqual(['colleague', 1, undefined]);
});
