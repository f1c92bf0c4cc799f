/*
 * Compares two views of a real temporary folder: what the readers of `files.ts` and the queue's
 * helpers answer, and what plain `node:fs` finds on the disk. The two differ from the moment of a
 * change until its batch is written, so several tests look before their first `await`. The later
 * tests save through `saveTextFile`, inside `untilWritten` and outside it, which decides whether a
 * failure is thrown at once or rejects the answer.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { untilWritten } from './awaited-writes.ts';
import { fileExists, filesBelow, FileQueue, saveTextFile } from './file-queue.ts';
import { readTextFile } from './files.ts';
import { trySaving } from './json-store.ts';

let folder: string;
let files: FileQueue;
const at = (name: string) => join(folder, name);
/**
 * Reads past the changes that still wait, so it shows the disk alone. It throws when a folder lies
 * in the folder.
 */
const onDisk = () => readdirSync(folder).map((name) => `${name} ${readFileSync(at(name), 'utf8')}`);
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-queue-'));
  files = new FileQueue();
});
afterEach(() => rmSync(folder, { recursive: true }));

it('shows a change at once, and has it on the disk when it says so', async () => {
  writeFileSync(at('old'), 'old');
  files.write(at('a'), '1');
  files.write(at('a'), '2');
  files.remove(at('old'));
  // A batch first awaits the one before it, so nothing is written within this step. The three
  // changes share one batch, in which "2" has taken the place of "1".
  expect(onDisk()).toEqual(['old old']);
  expect([filesBelow(folder), readTextFile(at('a')), readTextFile(at('old')), fileExists(at('old'))]).toEqual([
    ['a'],
    '2',
    undefined,
    false,
  ]);
  await files.written();
  expect(onDisk()).toEqual(['a 2']);
});

it('takes back what cannot be written, with all that builds on it, and goes on from there', async () => {
  files.write(at('a'), 'kept');
  await files.written();
  mkdirSync(at('folder'));
  files.write(at('folder'), 'in the way');
  // Comes after the change that fails in the same batch, so it never gets its turn and is taken
  // back too.
  files.write(at('a'), 'lost');
  const first = files.written();
  // Opens a second batch, though its condition is already met. That batch awaits the first and so
  // rejects with it, which takes back "lost as well".
  files.holdUntil(Promise.resolve());
  files.write(at('a'), 'lost as well');
  await expect(files.written()).rejects.toThrow();
  await expect(first).rejects.toThrow();
  expect([readTextFile(at('a')), filesBelow(folder)]).toEqual(['kept', ['a', 'folder']]);
  files.write(at('a'), 'new');
  await files.written();
  expect(readFileSync(at('a'), 'utf8')).toBe('new');
});

it('holds changes until others are safe', async () => {
  const other = Promise.withResolvers<void>();
  files.write(at('a'), '1');
  const first = files.written();
  // Without a new batch the removal would join the one that still waits to write "1", and `first`
  // would cover both.
  files.holdUntil(other.promise);
  files.remove(at('a'));
  await first;
  // A removal that did not wait would be done before these.
  const others = new FileQueue();
  others.write(at('b'), '');
  await others.written();
  expect([existsSync(at('a')), fileExists(at('a'))]).toEqual([true, false]);
  // The held batch rejects before it removes anything; its change is forgotten, and readers find
  // the file again.
  other.reject(new Error('The disk is full'));
  await expect(files.written()).rejects.toThrow('full');
  expect(readTextFile(at('a'))).toBe('1');
});

it('lets a request wait for what it has saved, and nobody else', async () => {
  writeFileSync(at('a'), 'old');
  const later = Promise.withResolvers<void>();
  let rest: Promise<void> | undefined;
  const answer = untilWritten(() => {
    saveTextFile(at('a'), 'new');
    // Runs in the context of the request, but after its answer. The save is then no longer awaited
    // and goes to the disk in the same step.
    rest = later.promise.then(() => saveTextFile(at('a'), 'newer'));
    return readTextFile(at('a'));
  });
  expect([onDisk(), readTextFile(at('a'))]).toEqual([['a old'], 'new']);
  expect(await answer).toBe('new');
  expect(onDisk()).toEqual(['a new']);
  later.resolve();
  await rest;
  expect(onDisk()).toEqual(['a newer']);
});

it('has a new file there at once, and lets its request wait for the disk', async () => {
  // A new file skips the queue: it is renamed into place within the step, and what the request
  // waits for is the promise of `createFile`.
  const answer = untilWritten(() => saveTextFile(at('a'), 'new'));
  expect(onDisk()).toEqual(['a new']);
  expect(answer).toBeInstanceOf(Promise);
  await answer;
});

it('saves words over none that another computer has written since they were read', async () => {
  writeFileSync(at('a'), 'old');
  const change = () => {
    // What was read here is what the save expects to find on the disk.
    readTextFile(at('a'));
    writeFileSync(at('a'), 'theirs');
    saveTextFile(at('a'), 'ours');
  };
  expect(change).toThrow('Somebody else');
  writeFileSync(at('a'), 'old');
  // Within a request the save is queued, so the same conflict shows up as a rejected answer and
  // not as an exception from `change`.
  await expect(untilWritten(change)).rejects.toThrow('Somebody else');
  expect([onDisk(), readTextFile(at('a'))]).toEqual([['a theirs'], 'theirs']);
  // The check above has read "theirs", so this save replaces words that were seen.
  saveTextFile(at('a'), 'ours');
  expect(onDisk()).toEqual(['a ours']);
});

it('changes a new file again in the same step', async () => {
  await untilWritten(() => {
    // The first round creates the file, the second finds it there and goes through the queue, with
    // "new" as the text it expects to replace.
    for (const text of ['new', 'newer']) saveTextFile(at('a'), text);
  });
  expect(onDisk()).toEqual(['a newer']);
});

it('takes a new file away again that the disk refuses', async () => {
  // Opened only to reach the prototype that file handles share, so that the flush inside
  // `createFile` gets the faked `sync`.
  const handle = await open(folder);
  const sync = vi.spyOn(Object.getPrototypeOf(handle), 'sync').mockRejectedValue(new Error('The disk is full'));
  await handle.close();
  const answer = untilWritten(() => saveTextFile(at('a'), 'new'));
  expect(onDisk()).toEqual(['a new']);
  await expect(answer).rejects.toThrow('full');
  sync.mockRestore();
  // The file was not touched since it was made, so its stamp still matches and `orTakeAway`
  // removes it.
  expect(onDisk()).toEqual([]);
});

it('tells of a failure whoever asked for the change, and nobody else', async () => {
  const failToSave = (name: string) => {
    mkdirSync(at(name));
    saveTextFile(at(name), 'A folder is in the way');
  };
  await expect(untilWritten(() => failToSave('asked for'))).rejects.toThrow();
  // The comma makes "read" the answer of the work, which must arrive although the save before it
  // fails.
  expect(await untilWritten(() => (trySaving(() => failToSave('renewed')), 'read'))).toBe('read');

  writeFileSync(at('a'), 'old');
  let rest: Promise<string | void> | undefined;
  await untilWritten(async () => {
    saveTextFile(at('a'), 'new');
    // Its own request has an answer by then, and only waits for "a".
    rest = nextTurn()
      .then(() => failToSave('later'))
      .catch(String);
  });
  // The late save throws to its own caller, where `catch(String)` turns the error into text; the
  // request above has not rejected.
  expect(await rest).toContain('later');
});
