import { writeFileSync } from 'node:fs';
import { relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';

/** Writes what a run came to where scripts/test.mjs finds it, and what failed, by name. */
export default class TestReport {
  onTestRunEnd(modules, errors) {
    const report = { passed: 0, failed: 0, skipped: 0, failures: [], secondTries: [] };
    const tell = (where, thrown) => report.failures.push(`${where}\n    ${firstLines(thrown)}`);
    for (const module of modules) {
      const file = relative(process.cwd(), module.moduleId);
      for (const thrown of module.errors()) tell(file, thrown);
      for (const test of module.children.allTests()) {
        const { state, errors: thrown } = test.result();
        const name = `${file} > ${test.fullName}`;
        report[state] += 1;
        if (state === 'failed') tell(name, thrown?.[0]);
        else if (test.diagnostic()?.flaky) report.secondTries.push(`${name}\n    ${firstLines(thrown?.[0])}`);
      }
    }
    for (const thrown of errors) tell('outside any test', thrown);
    writeFileSync(process.env['VELTO_TEST_REPORT'], JSON.stringify(report));
  }
}

function firstLines(thrown) {
  const place = thrown?.stacks?.[0];
  const text = `${thrown?.message ?? 'no message'}${place ? ` (line ${place.line})` : ''}\n${thrown?.diff ?? ''}`;
  return stripVTControlCharacters(text.trimEnd()).split('\n').slice(0, 20).join('\n    ').slice(0, 1500);
}
