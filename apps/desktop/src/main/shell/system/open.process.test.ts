/*
 * Puts a script named `xdg-open` first in the path and checks what `openWithSystem` makes of its
 * end, or of its running on. The rest of the path stays, since the script needs `sleep`.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { openWithSystem } from './open.ts';

const ADDRESS = 'https://a.example/';
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-open-'));
  vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
  return () => rmSync(folder, { recursive: true });
});

const writeOpener = (script: string) =>
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

it.each([
  ['leaves the program running', ''],
  ['runs the program to its end', 'wait'],
])('does not wait until the user closes what was opened, where the opener %s', async (_case, ending) => {
  // Only the timeouts are faked; the opener is a real process.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  // With `wait` the opener lives as long as `sleep`, so only the timeout can settle the call;
  // without it, the exit code 0 does.
  writeOpener(`sleep 600 & echo $! > "${folder}/pid"\n${ending}`);
  const opening = openWithSystem(ADDRESS);
  const pid = await vi.waitFor(() => {
    const text = readFileSync(join(folder, 'pid'), 'utf8');
    // The file exists before the number is in it.
    expect(text).toMatch(/^\d+\n$/);
    return Number(text);
  });
  onTestFinished(() => void process.kill(pid));
  vi.advanceTimersByTime(5000);
  expect(await opening).toBe('');
});

it('tells of an address that no program takes', async () => {
  writeOpener('exit 3');
  expect(await openWithSystem(ADDRESS)).toBe(`Nothing on this system opens ${ADDRESS}`);
});
