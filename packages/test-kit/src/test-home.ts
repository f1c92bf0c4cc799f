import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface TestHome {
  /** The run's HOME. */
  path: string;
  configDir: string;
  /** A whole environment, made from nothing: no key or setting of this machine reaches the run. */
  env: Record<string, string>;
  /** Points this process's own HOME and configuration folder here until `dispose`. */
  enter(): void;
  dispose(): void;
}

/** Where the servers and the application keep theirs too. Without it, Node makes JavaScript of our sources each time. */
const COMPILED = join(import.meta.dirname, '../../../.cache/compiled');

const ENTERED = ['HOME', 'USERPROFILE', 'VELTO_CONFIG_DIR'];

export function makeTestHome(more: Record<string, string> = {}): TestHome {
  const path = mkdtempSync(join(tmpdir(), 'velto-test-'));
  const configDir = join(path, '.velto');
  mkdirSync(configDir);
  const env: Record<string, string> = {
    PATH: process.env.PATH ?? '',
    HOME: path,
    USERPROFILE: path,
    TMPDIR: tmpdir(),
    LANG: 'C.UTF-8',
    VELTO_CONFIG_DIR: configDir,
    NODE_COMPILE_CACHE: COMPILED,
    CLAUDE_CONFIG_DIR: join(path, '.claude'),
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
    ...more,
  };
  let before: Record<string, string | undefined> | undefined;
  return {
    path,
    configDir,
    env,
    enter() {
      before ??= Object.fromEntries(ENTERED.map((name) => [name, process.env[name]]));
      for (const name of ENTERED) process.env[name] = env[name];
    },
    dispose() {
      for (const [name, value] of Object.entries(before ?? {})) {
        if (value === undefined) delete process.env[name];
        else process.env[name] = value;
      }
      before = undefined;
      // A child that is still ending may write once more into the folder.
      rmSync(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    },
  };
}
