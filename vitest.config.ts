import { defineConfig } from 'vitest/config';
import { LongestFirst } from './scripts/lib/longest-first.ts';

/** Where a delivery hangs on the run, a test may try again; scripts/test.mjs lists those that had to. */
const tries = process.env['CI'] ? 2 : 0;

const shared = {
  setupFiles: ['packages/test-kit/src/worker-home.ts', 'packages/test-kit/src/patience.ts'],
  isolate: false,
  restoreMocks: true,
  unstubEnvs: true,
  unstubGlobals: true,
  testTimeout: 30_000,
  expect: { poll: { timeout: 20_000 } },
  retry: tries,
};

/** For tests that wait for other programs, on machines that may be busy. */
const patient = {
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 60_000 } },
  env: { VELTO_TEST_PATIENCE: '60000' },
};

export default defineConfig({
  // Also where it is started in a package's folder: without the set-up files, tests would write to the developer's home.
  root: import.meta.dirname,
  test: {
    globalSetup: ['packages/test-kit/src/run-folder.ts'],
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          ...shared,
          name: 'node',
          environment: 'node',
          include: [
            'packages/*/src/**/*.test.ts',
            'apps/desktop/{src,lint-rules,scripts}/**/*.test.ts',
            'scripts/**/*.test.ts',
          ],
          exclude: ['packages/ui/**', 'apps/desktop/src/renderer/**', '**/*.process.test.ts'],
        },
      },
      {
        test: {
          ...shared,
          ...patient,
          // What one leaves behind in its process would decide whether the next passes.
          isolate: true,
          name: 'processes',
          environment: 'node',
          include: ['{packages,apps,scripts}/**/*.process.test.ts'],
        },
      },
      {
        test: {
          ...shared,
          name: 'window',
          environment: 'happy-dom',
          setupFiles: [...shared.setupFiles, 'packages/test-kit/src/patience-in-windows.ts'],
          include: ['packages/ui/src/**/*.test.{ts,tsx}', 'apps/desktop/src/renderer/**/*.test.{ts,tsx}'],
        },
      },
      {
        test: {
          ...shared,
          ...patient,
          // Its tests go on where the one before ended, so only the whole file is tried again (scripts/lib/run-tests.mjs).
          retry: 0,
          name: 'application',
          environment: 'node',
          include: ['apps/desktop/e2e/**/*.test.ts'],
        },
      },
    ],
  },
});
