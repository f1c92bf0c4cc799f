import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';

const BOXES = process.platform === 'darwin' ? ['osascript'] : ['zenity', 'kdialog', 'notify-send'];

test.each(BOXES)('a start that fails before there is a window says why where the system has only %s', (program) => {
  const home = makeTestHome();
  onTestFinished(() => home.dispose());
  const bin = join(home.path, 'bin');
  mkdirSync(bin);
  writeFileSync(join(bin, program), '#!/bin/sh\necho "$*" > "$HOME/shown"\n', { mode: 0o755 });
  const unwritable = join(home.configDir, 'browser/app/Default/Preferences');
  mkdirSync(unwritable, { recursive: true });
  const env = { ...home.env, PATH: bin };
  const { status } = spawnSync(process.execPath, [join(import.meta.dirname, 'index.js')], { env });
  expect(status).toBe(1);
  expect(readFileSync(join(home.path, 'shown'), 'utf8')).toContain(unwritable);
});
