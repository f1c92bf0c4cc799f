/*
 * Drives the function under test against a real temporary folder, with setTimeout faked so that
 * the windows are told only when the test runs the timers.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { deleteCanvasAsset, uploadCanvasAsset } from '@velto/shared/air/storage/index';
import type { Workspace } from '@velto/shared/config/types';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createAssetLists } from './asset-lists.ts';

it('answers each file of a drop with all, reads them once and tells the windows once', async () => {
  const root = mkdtempSync(join(tmpdir(), 'velto-assets-'));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(root, { recursive: true });
  });
  const place = { workspace: { id: 'w', rootPath: root } as Workspace, canvasId: 'board' };
  const upload = (filename: string) => uploadCanvasAsset(root, 'board', { filename, text: 'x' });
  const tell = vi.fn();
  const list = createAssetLists(tell);
  const namesAfter = async (filename?: string) =>
    list(place, filename ? await upload(filename) : undefined).map(({ relativePath }) => relativePath);

  expect(await namesAfter('a')).toEqual(['a']);
  // This file reaches the disk without being handed to the list. The next answer lacks it, which
  // shows that the remembered list was extended and the folder not read.
  await upload('unannounced');
  expect(await namesAfter('b')).toEqual(['b', 'a']);
  deleteCanvasAsset(root, 'board', 'a');
  // With no added file the folder is read again, so 'a' is gone and 'unannounced' turns up.
  expect((await namesAfter()).toSorted()).toEqual(['b', 'unannounced']);
  expect(tell).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(tell).toHaveBeenCalledExactlyOnceWith(place, [expect.anything(), expect.anything()]);
  // Telling the windows dropped the remembered list, so even an added file now leads to a fresh
  // reading.
  expect((await namesAfter('c')).toSorted()).toEqual(['b', 'c', 'unannounced']);
});
