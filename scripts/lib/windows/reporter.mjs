/*
 * A vitest reporter that appends a JSON line to test-results.jsonl in the working directory as
 * soon as a result is known. A line of kind "file" follows the results of its file and one of kind
 * "end" closes the run, so a reader can tell what was finished when a run breaks off.
 */
import { appendFileSync } from 'node:fs';

const note = (kind, name, errors = []) =>
  appendFileSync('test-results.jsonl', `${JSON.stringify({ kind, name, words: errors.map(String).join('\n') })}\n`);

const nameOf = (task) => `${task.module.relativeModuleId}: ${task.fullName}`;

/** Notes each test that passes or fails, and what else fails, as it comes: such a run takes long. */
export default class {
  onTestCaseResult(test) {
    const { state, errors } = test.result();
    if (state !== 'skipped')
      note(
        state,
        nameOf(test),
        errors?.map(({ message }) => message),
      );
  }

  onTestSuiteResult(suite) {
    const errors = suite.errors();
    if (errors.length > 0)
      note(
        'failed',
        nameOf(suite),
        errors.map(({ message }) => message),
      );
  }

  onTestModuleEnd(file) {
    const errors = file.errors();
    if (errors.length > 0)
      note(
        'failed',
        file.relativeModuleId,
        errors.map(({ message }) => message),
      );
    // Comes after the file's own errors, since it marks the file as completely told.
    note('file', file.relativeModuleId);
  }

  onTestRunEnd(_files, errors) {
    if (errors.length > 0)
      note(
        'failed',
        'Outside of the tests',
        errors.map(({ message }) => message),
      );
    note('end', '');
  }
}
