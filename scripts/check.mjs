// Types, lint, format, handlers and translations, side by side; only what fails is printed.
import { spawn } from 'node:child_process';
import { ensurePackages, projectEnv, root } from './lib/packages.mjs';

// Comes first because the commands below rely on the installed packages.
ensurePackages();

/**
 * The name is what a failure is printed under; the command runs in a shell at the root of the
 * project.
 */
const checks = {
  'types of the engines': 'tsc -p tsconfig.node.json',
  'types of the windows': 'tsc -p tsconfig.web.json',
  'types of the tests of the windows': 'tsc -p tsconfig.web-tests.json',
  'types of the tools': 'tsc -p tsconfig.tools.json',
  lint: 'oxlint --quiet',
  'format (npm run format mends it)': 'oxfmt --check .',
  'handlers of the channels': 'node apps/desktop/scripts/check-channels.ts',
  translations: 'node apps/desktop/scripts/check-translations.ts',
  'what a start loads': 'node apps/desktop/scripts/check-start.ts',
};

const results = await Promise.all(
  Object.entries(checks).map(
    ([name, command]) =>
      new Promise((resolve) => {
        // Both streams go into one text, in the order in which their pieces arrive.
        let output = '';
        const child = spawn(command, { cwd: root, env: projectEnv(), shell: true });
        child.stdout.on('data', (text) => (output += text));
        child.stderr.on('data', (text) => (output += text));
        // "close" comes after the streams have ended, so the output is whole. A failing check
        // resolves too, so the others still finish and are reported.
        child.on('close', (code) => resolve({ name, code, output }));
      }),
  ),
);

/**
 * A check killed by a signal has the code null and so counts as failed.
 */
const failed = results.filter((result) => result.code !== 0);
for (const { name, output } of failed) console.error(`\n✗ ${name}\n${output.trim()}`);
console.log(
  failed.length ? `\n${failed.length} of ${results.length} checks failed` : `${results.length} checks passed`,
);
process.exit(failed.length ? 1 : 0);
