/*
 * Checks how the printed model list is read and, with a pretended Windows platform and a temporary
 * programs folder, which installed version is chosen.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findCursorAgent, parseModelList } from './installed-agent.ts';

// Covers a Windows line break, a name with its own " - " and both forms of the default mark.
test('reads the list that the program prints', () => {
  const printed =
    'Available models\n\nauto - Auto (current, default)\r\n  gpt-5 - GPT-5 - fast (default)\nnot a model\n';
  expect(parseModelList(printed)).toEqual([
    { id: 'auto', name: 'Auto' },
    { id: 'gpt-5', name: 'GPT-5 - fast' },
  ]);
});

test('on Windows the newest complete version is started without its batch file', () => {
  const programs = mkdtempSync(join(tmpdir(), 'velto-programs-'));
  onTestFinished(() => rmSync(programs, { recursive: true }));
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  vi.stubEnv('LOCALAPPDATA', programs);
  expect(findCursorAgent()).toBeUndefined();
  const place = (version: string, ...files: string[]) => {
    const folder = join(programs, 'cursor-agent', 'versions', version);
    mkdirSync(folder, { recursive: true });
    return files.map((file) => {
      writeFileSync(join(folder, file), '');
      return join(folder, file);
    });
  };
  // Sorted as plain text, 2026.9 would come before 2026.10; comparing by number puts October
  // first. The version 2026.10.4 is newer still but lacks index.js, so it is passed over.
  place('2026.9.30-b', 'node.exe', 'index.js');
  const newest = place('2026.10.2-a', 'node.exe', 'index.js');
  place('2026.10.4-c', 'node.exe');
  expect(findCursorAgent()).toEqual(newest);
});
