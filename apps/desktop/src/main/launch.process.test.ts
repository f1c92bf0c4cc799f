import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';

test('a start that fails before there is a window says why in a box of the system', () => {
  const home = makeTestHome();
  onTestFinished(() => home.dispose());
  const bin = join(home.path, 'bin');
  mkdirSync(bin);
  for (const name of ['zenity', 'osascript']) {
    writeFileSync(join(bin, name), '#!/bin/sh\necho "$*" > "$HOME/shown"\n', { mode: 0o755 });
  }
  const unwritable = join(home.configDir, 'browser/app/Default/Preferences');
  mkdirSync(unwritable, { recursive: true });
  const env = { ...home.env, PATH: `${bin}${delimiter}${home.env.PATH}` };
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, 'index.js')], { env });
  expect(status).toBe(1);
  expect(readFileSync(join(home.path, 'shown'), 'utf8')).toContain(unwritable);
});
