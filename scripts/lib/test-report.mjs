/*
 * Turns a finished vitest run into one JSON object, keyed by relative file path, and writes it to
 * the path in VELTO_TEST_REPORT. Failures come from three places: errors of modules and suites,
 * failed tests, and errors thrown outside any test. One helper shortens them all to a few lines.
 */
import { writeFileSync } from 'node:fs';
import { relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';

/** Writes what each file came to where run-tests.mjs finds it, and what failed, by name. */
export default class TestReport {
  onTestRunEnd(modules, errors) {
    const report = {};
    // Makes the entry on first use, so an error outside any test can also land under a file that
    // no module reported, without seconds then, or under '' when it has no path.
    const resultOf = (path) => (report[path] ??= { passed: 0, skipped: 0, failures: [], secondTries: [] });
    const relativePath = (path) => (path ? relative(process.cwd(), path) : '');
    for (const module of modules) {
      const path = relativePath(module.moduleId);
      const file = resultOf(path);
      file.seconds = secondsOf(module.diagnostic());
      for (const suite of [module, ...module.children.allSuites()]) {
        for (const thrown of suite.errors()) file.failures.push(tell(path, thrown));
      }
      for (const test of module.children.allTests()) {
        const { state, errors: thrown } = test.result();
        const name = `${path} > ${test.fullName}`;
        if (state === 'failed') file.failures.push(tell(name, thrown?.[0]));
        else file[state] += 1;
        // A flaky test counts as passed above; what it failed with before is kept here.
        if (test.diagnostic()?.flaky) file.secondTries.push(tell(name, thrown?.[0]));
      }
    }
    for (const thrown of errors) {
      resultOf(relativePath(thrown.VITEST_TEST_PATH)).failures.push(tell('outside any test', thrown));
    }
    writeFileSync(process.env['VELTO_TEST_REPORT'], JSON.stringify(report));
  }
}

/** All that occupied its worker. */
function secondsOf({ environmentSetupDuration, prepareDuration, setupDuration, collectDuration, duration }) {
  return (environmentSetupDuration + prepareDuration + setupDuration + collectDuration + duration) / 1000;
}

function tell(where, thrown) {
  const place = thrown?.stacks?.[0];
  const text = `${thrown?.message ?? 'no message'}${place ? ` (line ${place.line})` : ''}\n${thrown?.diff ?? ''}`;
  // Colour codes go before the cuts, so that they use up none of the 1500 characters.
  const firstLines = stripVTControlCharacters(text.trimEnd()).split('\n').slice(0, 20).join('\n    ').slice(0, 1500);
  return `${where}\n    ${firstLines}`;
}
