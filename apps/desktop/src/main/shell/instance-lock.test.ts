import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { instanceSocketPath, takeInstanceLock } from './instance-lock.ts';

let folder: string;
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'velto-lock-'))));
afterEach(() => rmSync(folder, { recursive: true }));

it('hands the arguments of a second instance to the first', async () => {
  const second = vi.fn(() => true);
  const lock = await takeInstanceLock(folder, [], second);
  expect(await takeInstanceLock(folder, ['velto://flagged', 'ü'], vi.fn())).toBeNull();
  expect(second).toHaveBeenCalledWith(['velto://flagged', 'ü']);
  lock!.release();
  const next = await takeInstanceLock(folder, [], vi.fn());
  expect(next).not.toBeNull();
  next!.release();
});

it('lets one of the starts that come while it quits follow it', async () => {
  const quitting = await takeInstanceLock(folder, [], () => false);
  const later = vi.fn(() => true);
  const starts = Promise.all([1, 2].map(() => takeInstanceLock(folder, [], later)));
  expect(await Promise.race([starts, delay(200, 'waiting')])).toBe('waiting');
  quitting!.release();
  const locks = (await starts).filter((lock) => lock !== null);
  expect([locks.length, later.mock.calls.length]).toEqual([1, 1]);
  locks[0]!.release();
});

it('takes over from an instance that was killed', async () => {
  const script = `require('net').createServer().listen(process.argv[1], () => process.kill(process.pid, 'SIGKILL'))`;
  expect(() => execFileSync(process.execPath, ['-e', script, instanceSocketPath(folder)])).toThrow();
  const lock = await takeInstanceLock(folder, [], vi.fn());
  expect(lock).not.toBeNull();
  lock!.release();
});

it('leaves the lock to an instance that is too busy to answer', async () => {
  const heard = vi.fn();
  const busy = createServer((socket) => socket.on('data', (text) => heard(String(text))));
  await once(busy.listen(instanceSocketPath(folder)), 'listening');
  await expect(takeInstanceLock(folder, ['velto://link'], vi.fn(), 50)).rejects.toThrow('does not answer');
  await expect(takeInstanceLock(folder, [], vi.fn(), 50)).rejects.toThrow('does not answer');
  await vi.waitFor(() => expect(heard.mock.calls).toEqual([['["velto://link"]\n'], ['[]\n']]));
  busy.close();
});

it.each([
  ['a deep folder', `/home/someone/${'a-long-name/'.repeat(12)}`],
  ['a home of letters that take two bytes', `/home/${'Владимир-Александрович-'.repeat(3)}/.velto`],
])('finds a socket path that the system takes also for %s', (_name, deep) => {
  expect(Buffer.byteLength(instanceSocketPath(deep, 'linux'))).toBeLessThan(104);
  expect(instanceSocketPath(deep, 'linux')).not.toBe(instanceSocketPath(`${deep}x`, 'linux'));
});
