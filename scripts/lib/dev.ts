// The application from its sources: pages are built again on every change, so a reload of the window shows it.
// With --fake-model it runs in a home of its own against a fake model, without any key.
import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { demoResponder } from '@velto/test-kit/models/demo-responder';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';

/**
 * Two levels up from this script's folder, the folder that every path below starts from.
 */
const root = join(import.meta.dirname, '..', '..');
const { values, positionals } = parseArgs({ options: { 'fake-model': { type: 'boolean' } }, allowPositionals: true });

async function fakeModelEnv() {
  const model = await startFakeAnthropic(demoResponder);
  const home = join(root, '.cache', 'dev-home');
  mkdirSync(home, { recursive: true });
  // Whatever isn't listed here, such as an API key set in the shell, doesn't reach the programs
  // started with this environment.
  const kept = [
    'PATH',
    'LANG',
    'DISPLAY',
    'WAYLAND_DISPLAY',
    'XDG_RUNTIME_DIR',
    'VELTO_BROWSER',
    'VELTO_BROWSER_DEBUG_PORT',
  ];
  // A name that isn't set gives undefined here, and Node leaves such entries out of a child's
  // environment.
  const inherited = Object.fromEntries(kept.map((name) => [name, process.env[name]]));
  const env = { ...inherited, HOME: home, VELTO_CONFIG_DIR: join(home, '.velto') };
  const seed = join(root, 'packages/test-kit/src/seed-connection.ts');
  // It has to end before the application starts, so the call blocks; both get the same HOME and
  // VELTO_CONFIG_DIR.
  const seeded = spawnSync(process.execPath, [seed, model.url], { env, stdio: 'inherit' });
  if (seeded.status !== 0) throw new Error('The fake connection could not be saved.');
  console.log(`Fake model at ${model.url}; this run's home is ${home}`);
  return env;
}

const env = values['fake-model'] ? await fakeModelEnv() : process.env;
const start = (...words: string[]) => spawn(process.execPath, words, { cwd: root, env, stdio: 'inherit' });
const pages = start('apps/desktop/scripts/build.ts', '--watch');
const application = start('apps/desktop/src/main/index.js', '--debug', ...positionals);

// With a listener, a signal no longer ends this process by itself: it stays until the application
// has ended, and the exit handler below then stops the page build.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill(signal));
// The code is null when a signal ended the application, which counts as 0 here.
application.on('exit', (code) => {
  pages.kill();
  process.exit(code ?? 0);
});
