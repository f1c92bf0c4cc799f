import { readFileSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import project from '../../../vitest.config.ts';
import { followLink } from './preload.mjs';

/** As `preload.mjs` does it for Node: otherwise a test would have its own copy of each module it replaces. */
const links = {
  name: 'workspace-links',
  enforce: 'pre',
  async resolveId(source, importer, options) {
    if (!source.startsWith('@velto/')) return null;
    const found = await this.resolve(source, importer, { ...options, skipSelf: true });
    return found && isAbsolute(found.id)
      ? { ...found, id: followLink(found.id.replaceAll('\\', '/')), external: false }
      : found;
  },
};

/** wine takes many times as long as Windows. */
const patient = {
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 120_000 } },
  env: { VELTO_TEST_PATIENCE: '120000' },
  // What a test fails for is found by its words.
  chaiConfig: { truncateThreshold: 0 },
};

/** What has run before wine came to a standstill. */
const noted = readFileSync('test-results.jsonl', 'utf8');
const done = Array.from(noted.matchAll(/^{"kind":"file","name":"(.+?)"/gm), ([, file]) => file);

const { test } = project;
const root = process.cwd();
const projects = test.projects.map(({ test: own }) => ({
  root,
  plugins: [links],
  test: { ...own, ...patient, exclude: [...(own.exclude ?? []), ...done] },
}));
// One server of wine's works for all of them.
const maxWorkers = 3;
export default {
  root,
  test: { ...test, projects, maxWorkers, reporters: ['default', './scripts/lib/windows/reporter.mjs'] },
};
