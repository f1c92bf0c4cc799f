import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';

/** Only root on a Debian-like system can install without being asked for anything. */
export const canInstall = () => process.getuid?.() === 0 && existsSync('/etc/debian_version');

export function install(...packages) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const apt = (...words) => spawnSync('apt-get', words, { stdio: ['ignore', 'ignore', 'inherit'], env });
  apt('update', '-qq');
  apt('install', '-y', '-qq', '--no-install-recommends', ...packages);
}
