import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TestHome } from '@velto/test-kit/test-home';

/** The system's openers only note what they were asked. */
export function fakeOpeners(home: TestHome): void {
  const bin = join(home.path, 'bin');
  mkdirSync(bin);
  for (const name of ['xdg-open', 'gdbus']) {
    writeFileSync(join(bin, name), `#!/bin/sh\necho "${name} $*" >> "$HOME/opened"\n`, { mode: 0o755 });
  }
  writeFileSync(join(home.path, 'opened'), '');
  home.env.PATH = `${bin}${delimiter}${home.env.PATH}`;
}

/** One line for each call of an opener. */
export const openedIn = (home: TestHome): string => readFileSync(join(home.path, 'opened'), 'utf8');

/** As a browser does it: a second start, which hands its link to the first. */
export async function openLink(home: TestHome, route: string, params: Record<string, string> = {}): Promise<void> {
  const link = `velto://action/${route}?${new URLSearchParams(params)}`;
  const entry = join(import.meta.dirname, '../../src/main/index.js');
  await once(spawn(process.execPath, [entry, link], { env: home.env, stdio: 'ignore' }), 'exit');
}
