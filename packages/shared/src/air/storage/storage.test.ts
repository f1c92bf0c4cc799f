/*
 * Runs the storage functions against real files in a temporary folder that serves as the workspace
 * root. Each test gets its own folder, and the small helpers below fill the canvas "one", from
 * which moves start and to which uploads and answers go. Several tests put an obstacle or damaged
 * data on the disk first, to check what survives a failure.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { namesIn } from '../../utils/disk/names-in.ts';
import { fileWorkFinished } from '../../utils/disk/unfinished-work.ts';
import { emptyCanvas, searchCanvas, type AirBlock, type AirCanvas } from '../spec.ts';
import * as storage from './index.ts';

let root: string;
beforeEach(() => void (root = mkdtempSync(join(tmpdir(), 'canvases-'))));
afterEach(async () => {
  // Saves are queued, and one still under way could write into the folder while it is being
  // removed.
  await fileWorkFinished();
  rmSync(root, { recursive: true });
});

/**
 * Blocks and holders start at 0, so an x found after a move is the shift itself.
 */
const card = (id: string): AirBlock => ({ id, x: 0, y: 0, prompt: id, enabled: true, status: 'idle', createdAt: 0 });
const holder = (id: string, ...blockIds: string[]) => ({ id, x: 0, y: 0, createdAt: 0, blockIds });
const save = (id: string, content: Partial<AirCanvas>) =>
  storage.saveCanvas(root, id, { ...emptyCanvas(0), ...content });
const answer = (blockId: string, text: string, completedAt = 0) =>
  storage.writeBlockOutput(root, 'one', { blockId, text, completedAt });
const upload = (filename: string, relativePath?: string) =>
  storage.uploadCanvasAsset(root, 'one', { filename, relativePath, text: 'x' });

// Blocks "a" and "b" move while "c" and "d" stay, so the edge from "b" to "c" and the chat "split"
// are cut by the move, and the frame "whole" goes along complete.
it('moves chosen blocks with their answers and files, and leaves a split chat without its session', async () => {
  const files = [(await upload('a.txt')).absolutePath];
  await upload('other.txt');
  save('one', {
    blocks: [{ ...card('a'), files }, card('b'), card('c'), card('d')],
    edges: [
      { from: 'a', to: 'b' },
      { from: 'b', to: 'c' },
    ],
    groups: [
      { ...holder('split', 'a', 'b', 'c'), sessionId: 'remembers-a-and-b' },
      { ...holder('untouched', 'd'), sessionId: 'kept' },
    ],
    frames: [holder('whole', 'a', 'b'), holder('empty')],
  });
  save('two', { blocks: [{ ...card('z'), x: 100 }] });
  answer('a', 'A');

  // The unknown id isn't counted, and the order of the ids has no effect: below, "a" still arrives
  // before "b".
  expect(await storage.moveBlocksToCanvas(root, 'one', 'two', ['b', 'a', 'unknown'])).toBe(2);
  const [source, target] = [storage.loadCanvas(root, 'one'), storage.loadCanvas(root, 'two')];
  expect(source).toMatchObject({ blocks: [{ id: 'c' }, { id: 'd' }], edges: [], frames: [{ id: 'empty' }] });
  // `toEqual` ignores keys whose value is undefined, so this holds whether the session field is
  // removed or merely unset.
  expect(source.groups).toEqual([holder('split', 'c'), { ...holder('untouched', 'd'), sessionId: 'kept' }]);
  // `toMatchObject` compares arrays by length as well, so a copy of "other.txt", which no block
  // uses, would make the `files` check below fail.
  const copies = storage.listCanvasAssets(root, 'two').map(({ absolutePath }) => absolutePath);
  expect(target).toMatchObject({
    blocks: [{ id: 'z' }, { id: 'a', x: 100 + storage.MOVE_CLEARANCE_X, files: copies }, { id: 'b' }],
    edges: [{ from: 'a', to: 'b' }],
    frames: [{ id: 'whole' }],
  });
  expect(['one', 'two'].map((id) => storage.readBlockOutput(root, id, 'a')?.text)).toEqual([undefined, 'A']);
});

it('moves blocks beside a wide chat, and not onto it', async () => {
  save('one', { blocks: [card('a')] });
  save('two', { blocks: [card('b')], groups: [{ ...holder('chat', 'b'), width: 1080 }] });
  await storage.moveBlocksToCanvas(root, 'one', 'two', ['a']);
  // The chat starts at 0 and is 1080 wide. Measured from its x alone, the block would land at 720,
  // in the middle of it.
  expect(storage.loadCanvas(root, 'two').blocks[1]!.x).toBeGreaterThan(1080);
});

it('keeps what was edited while the files of a move were copied', async () => {
  save('one', { blocks: [card('a')] });
  save('two', {});
  await storage.uploadCanvasAsset(root, 'one', { filename: 'large.txt', text: 'x' });
  // Not awaited on purpose: the call returns at its first pause, after the first load of the
  // source, so the two saves below fall between that load and the one in `moveRecords`.
  const moved = storage.moveCanvasContents(root, 'one', 'two');
  save('one', { blocks: [{ ...card('a'), prompt: 'Edited' }] });
  save('two', { blocks: [card('new')] });
  await moved;
  expect(storage.loadCanvas(root, 'two').blocks).toMatchObject([{ id: 'new' }, { id: 'a', prompt: 'Edited' }]);
});

it('leaves the source as it was when a move fails', async () => {
  const before = save('one', { blocks: [card('a')] });
  save('two', {});
  answer('a', 'A');
  // A plain file stands where the target needs a folder for its answers, so writing the answer
  // fails.
  writeFileSync(storage.getCanvasPath(root, 'two', 'blocks'), 'in the way');
  await expect(storage.moveCanvasContents(root, 'one', 'one')).rejects.toThrow('into itself');
  await expect(storage.moveCanvasContents(root, 'one', 'two')).rejects.toThrow('could not move the answer for a');
  // The whole canvas is compared, `updatedAt` included, so even a save without other changes would
  // be noticed.
  expect(storage.loadCanvas(root, 'one')).toEqual(before);
  expect(storage.readBlockOutput(root, 'one', 'a')?.text).toBe('A');
});

it('names assets apart, and deletes them with their emptied folders but nothing outside', async () => {
  // The uploads run at the same time, so two of the same name must be told apart without one
  // waiting for the other to finish.
  const uploads = await Promise.all([
    upload('a.tar.gz'),
    upload('a.tar.gz'),
    upload('n.txt', 'docs/old/'),
    upload('x', '/../dir/m.txt'),
  ]);
  const paths = uploads.map(({ relativePath }) => relativePath);
  // The number goes before the last extension only. A relative path that ends in "/" is a folder
  // for the filename, while "/../dir/m.txt" replaces the filename "x" and loses its leading slash
  // and dots.
  expect(paths).toEqual(['a.tar.gz', 'a.tar-2.gz', 'docs/old/n.txt', 'dir/m.txt']);
  const assets = storage.getCanvasPath(root, 'one', 'assets');
  writeFileSync(join(root, 'precious'), '');
  // The link leads from the assets back to the root, a second way to the file besides "..". The
  // "junction" type matters on Windows alone, where it needs no special rights.
  symlinkSync(root, join(assets, 'link'), 'junction');
  for (const path of ['../../../precious', 'link/precious']) {
    expect(() => storage.deleteCanvasAsset(root, 'one', path)).toThrow('Refusing to delete');
  }
  // The empty path and "." name the assets folder itself, and both leave its files in place;
  // "link" loses the link but not what it points to.
  for (const path of ['', '.', 'link', 'dir']) storage.deleteCanvasAssetFolder(root, 'one', path);
  storage.deleteCanvasAsset(root, 'one', 'docs/old/n.txt');
  // With "n.txt" gone, "docs/old" and then "docs" were empty and went too.
  expect(namesIn(assets).toSorted()).toEqual(['a.tar-2.gz', 'a.tar.gz']);
  expect(existsSync(join(root, 'precious'))).toBe(true);
});

it('loses no past answer by restoring one, even from a full history or twice', () => {
  const versions = Array.from({ length: storage.MAX_BLOCK_VERSIONS }, (_, at) => ({ text: `${at}`, completedAt: at }));
  storage.writeBlockHistory(root, 'one', 'a', versions);
  answer('a', 'current', 99);
  const artefact = { kind: 'page', source: '<p>' };
  const restore = () => storage.restoreBlockVersion(root, 'one', { id: 'a', artefact }, versions[0]!);
  // The second call finds the version already current and must not push it into the history. The
  // empty results mean that the restored answer has neither artefact nor code.
  expect([restore(), restore()]).toEqual([{}, {}]);
  expect(storage.readBlockOutput(root, 'one', 'a')?.text).toBe('0');
  const replaced = { text: 'current', completedAt: 99, artefact };
  // The replaced answer takes the place of the restored one, so a full history keeps its length
  // and drops nothing. It carries the artefact that the block had at the time.
  expect(storage.readBlockHistory(root, 'one', 'a')).toEqual([replaced, ...versions.slice(1)]);
});

it('migrates the single canvas of older versions once, and with its answers after a failed try', async () => {
  mkdirSync(join(root, 'air', 'blocks'), { recursive: true });
  writeFileSync(join(root, 'air', 'canvas.json'), JSON.stringify({ blocks: [card('a')] }));
  writeFileSync(join(root, 'air', 'blocks', 'a.json'), JSON.stringify({ text: 'A', completedAt: 1 }));
  // A folder with the name of the answer's file makes the first migration fail.
  mkdirSync(storage.getCanvasPath(root, 'failing', 'blocks', 'a.json'), { recursive: true });
  expect(() => storage.migrateLegacyCanvas(root, 'failing')).toThrow('a.json');
  // The failed try left the old files usable, so "one" still gets them; after that nothing is left
  // for "two".
  expect(['one', 'two'].map((id) => storage.migrateLegacyCanvas(root, id))).toEqual(['one', undefined]);
  expect(await storage.listCanvases(root)).toMatchObject([{ id: 'one', name: expect.any(String), blockCount: 1 }]);
  expect(storage.readBlockOutput(root, 'one', 'a')?.text).toBe('A');
  expect(namesIn(join(root, 'air'))).toEqual(['canvas.json.migrated']);
});

it('finds the live blocks of a saved canvas by prompt, answer and the name of what holds them', () => {
  // Line breaks, repeated spaces and letter case must not matter, and "+" has to be taken
  // literally. The binned block sits in a matching frame and is still left out.
  const blocks = [{ ...card('a'), prompt: 'C++\nPlan' }, card('b'), { ...card('binned'), deletedAt: 1 }, card('c')];
  const canvas = save('one', { blocks, frames: [{ ...holder('f', 'b', 'binned'), name: 'c++ plans' }] });
  expect(searchCanvas(canvas, { b: 'The C++  plan' }, ' c++ plan')).toEqual([
    { blockId: 'a', found: ['prompt'] },
    { blockId: 'b', found: ['answer', 'group'] },
  ]);
  // A blank query finds nothing rather than everything.
  expect(searchCanvas(canvas, {}, ' ')).toEqual([]);
});

it('reads the runs of a log that was damaged by hand', () => {
  const run = { blockId: 'a', startedAt: 1, ms: 5, outcome: 'done', prompt: 'Ask', model: 'm' } as const;
  // The cast lets lines through that the type of a run forbids.
  const append = (line: object) => storage.appendRun(root, 'one', line as typeof run);
  save('one', {});
  const { outcome: _outcome, ...unfinished } = run;
  // Only the first of these five is a run; the others lack a required field or have a wrong value
  // in one.
  for (const line of [run, {}, unfinished, { ...run, outcome: 'lost' }, { ...run, startedAt: 'now' }]) append(line);
  append({ ...run, startedAt: 2, ms: null, prompt: 7, error: {}, costUsd: '1' });
  const mended = { ...run, startedAt: 2, ms: 0, prompt: '', error: undefined, costUsd: undefined };
  // `model` isn't in the schema and comes back all the same, because the loose object keeps
  // unknown keys.
  expect(storage.readRunLog(root, 'one')).toEqual([mended, run]);
});
