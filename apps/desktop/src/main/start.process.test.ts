/*
 * Starts the application twice within one child process, refuses both times, and checks through a
 * fake browser what was begun and what is left of it.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';

const START = pathToFileURL(join(import.meta.dirname, 'start.js')).href;

test('a start that is refused leaves no browser, and nothing that is in the way of the next', () => {
  const home = makeTestHome();
  onTestFinished(() => home.dispose());
  const browser = join(home.path, 'chromium');
  // With the last argument, which is the page's address.
  const script = '#!/bin/sh\necho "$$ $(for last; do :; done; echo $last)" >> "$HOME/started"\nexec sleep 60\n';
  writeFileSync(browser, script, { mode: 0o755 });
  // `Atomics.wait` blocks the child for 300 ms, which gives the browser time to write its line
  // before the refusal.
  const twice = `import { start } from '${START}';
    const mayGoOn = () => { Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300); return false; };
    console.log(await start([], mayGoOn), await start([], mayGoOn));`;
  const env = { ...home.env, VELTO_BROWSER: browser };
  const { status, stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', twice], { env });
  expect([status, String(stdout).trim()]).toEqual([0, 'false false']);
  const started = readFileSync(join(home.path, 'started'), 'utf8').trim().split('\n');
  // Turns the lines into two columns: the first word of each is the process id, the second the
  // page's address.
  const [pids, pages] = [0, 1].map((at) => started.map((line) => line.split(' ')[at]));
  // `exec` keeps the script's process id for `sleep`, so an entry in /proc would mean that the
  // browser still runs.
  expect(pids!.filter((pid) => existsSync(`/proc/${pid}`))).toEqual([]);
  // Two lines show that both starts got as far as a browser; one distinct address shows that both
  // asked for the same page.
  expect([pages!.length, new Set(pages).size]).toEqual([2, 1]);
});
