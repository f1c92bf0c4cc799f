import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type {} from './worker-home.ts';

/**
 * Our own pages, read and compiled, the port in their address, and how the browser is started: a fifth of what a first
 * start costs. Nothing that an application has stored is among it.
 */
const KEPT = ['port', 'start-script.json', 'app/Default/Cache', 'app/Default/Code Cache'];

/** As for somebody who saves energy: without a graphics card a fifth of its work would be drawing 60 frames a second. */
const FEWER_FRAMES = { performance_tuning: { battery_saver_mode: { state: 3 } } };

function keptFolder(): string | undefined {
  const home = globalThis.veltoWorkerHome;
  return home && join(home, 'pages');
}

function move(from: string, to: string): void {
  for (const name of KEPT) {
    const [source, target] = [join(from, name), join(to, name)];
    if (!existsSync(source)) continue;
    rmSync(target, { recursive: true, force: true });
    mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
    renameSync(source, target);
  }
}

/** For the browser of a new home: with what the one before it, in this worker, had of our pages. */
export function prepareProfile(configDir: string): void {
  const folder = join(configDir, 'browser');
  mkdirSync(join(folder, 'app'), { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, 'app', 'Local State'), JSON.stringify(FEWER_FRAMES));
  const kept = keptFolder();
  if (kept) move(kept, folder);
}

/** Before the home goes, and after its browser has. */
export function keepPages(configDir: string): void {
  const kept = keptFolder();
  if (kept) move(join(configDir, 'browser'), kept);
}
