import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it } from 'vitest';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { shouldAllowToolInMode } from './mode-gate.ts';

it.each([
  ['browser/pane/Default/Cookies', false],
  ['docs/browser-tools.md', true],
])('Explore reads %s: %s', (file, allowed) => {
  freshConfigFolder();
  mkdirSync(join(CONFIG_DIR, 'browser'));
  expect(shouldAllowToolInMode('Read', { file_path: join(CONFIG_DIR, file) }, 'safe')).toMatchObject({ allowed });
});
