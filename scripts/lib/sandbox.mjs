import { spawnSync } from 'node:child_process';
import { canInstall, install } from './apt.mjs';

const isInstalled = () => spawnSync('bwrap', ['--version'], { stdio: 'ignore' }).status === 0;

/** On Linux bubblewrap isolates agents' scripts and the commands that run unasked. Everything else works without it. */
export function ensureSandbox() {
  if (process.platform !== 'linux' || isInstalled()) return;
  if (canInstall()) {
    console.log('No sandbox for agents found: installing the package bubblewrap…');
    install('bubblewrap');
  }
  if (!isInstalled()) console.log('The package bubblewrap is not installed, so no script can run in the sandbox.');
}
