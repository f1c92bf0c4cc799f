import { delimiter, join } from 'node:path';
import { isProgram } from '../../apps/desktop/src/main/release/find-browser.js';
import { canInstall, install } from './apt.mjs';

const isInstalled = () => (process.env.PATH ?? '').split(delimiter).some((folder) => isProgram(join(folder, 'bwrap')));

/** On Linux bubblewrap isolates agents' scripts and the commands that run unasked. Everything else works without it. */
export function ensureSandbox() {
  if (process.platform !== 'linux' || isInstalled()) return;
  if (canInstall()) {
    console.log('No sandbox for agents found: installing the package bubblewrap…');
    install('bubblewrap');
  }
  if (!isInstalled()) console.log('The package bubblewrap is not installed, so no script can run in the sandbox.');
}
