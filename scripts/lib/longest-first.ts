import { relative } from 'node:path';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import durations from './test-durations.json' with { type: 'json' };

/** From here on, a file that began at the end would be waited for alone. */
const LONG_SECONDS = 4;
/** Of a file that is not in the list, by its project. */
const UNKNOWN_SECONDS: Record<string, number> = { application: 20, processes: 10 };

function secondsOf({ moduleId, project }: TestSpecification): number {
  const path = relative(process.cwd(), moduleId).replaceAll('\\', '/');
  return (durations as Record<string, number>)[path] ?? UNKNOWN_SECONDS[project.name] ?? 0;
}

/** First the long files, the longest before all, then the many small ones, which fill what is left. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = (file: TestSpecification) => secondsOf(file) >= LONG_SECONDS;
    const long = files.filter(isLong).toSorted((one, other) => secondsOf(other) - secondsOf(one));
    // A worker keeps what it has loaded while it stays in its project.
    const nameOf = ({ project }: TestSpecification) => project.name;
    const short = files
      .filter((file) => !isLong(file))
      .toSorted((one, other) => nameOf(one).localeCompare(nameOf(other)));
    return [...long, ...short];
  }
}
