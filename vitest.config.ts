import { defineConfig } from 'vitest/config';

const shared = {
  setupFiles: ['packages/test-kit/src/worker-home.ts'],
  isolate: false,
  restoreMocks: true,
  unstubEnvs: true,
  unstubGlobals: true,
  testTimeout: 15_000,
};

export default defineConfig({
  test: {
    globalSetup: ['packages/test-kit/src/run-folder.ts'],
    projects: [
      {
        test: {
          ...shared,
          name: 'node',
          environment: 'node',
          include: ['packages/*/src/**/*.test.ts', 'apps/desktop/src/**/*.test.ts', 'scripts/**/*.test.ts'],
          exclude: ['packages/ui/**', 'apps/desktop/src/renderer/**'],
        },
      },
      {
        test: {
          ...shared,
          name: 'window',
          environment: 'happy-dom',
          include: ['packages/ui/src/**/*.test.{ts,tsx}', 'apps/desktop/src/renderer/**/*.test.{ts,tsx}'],
        },
      },
      {
        test: {
          ...shared,
          name: 'application',
          environment: 'node',
          include: ['apps/desktop/e2e/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          fileParallelism: false,
        },
      },
    ],
  },
});
