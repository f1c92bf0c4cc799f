import { relative } from 'node:path';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import durations from './test-durations.json' with { type: 'json' };

/** Of a file that is not in the list, by its project. */
const UNKNOWN_SECONDS: Record<string, number> = { application: 20, processes: 10 };
/** The rest comes first. Of these a worker keeps what it has loaded, but only for a next file of the same project. */
const LAST_PROJECTS = ['window', 'node'];

function secondsOf({ moduleId, project }: TestSpecification): number {
  const path = relative(process.cwd(), moduleId).replaceAll('\\', '/');
  return (durations as Record<string, number>)[path] ?? UNKNOWN_SECONDS[project.name] ?? 0;
}

/** A long file that began at the end would be waited for alone, while many small ones fill what is left. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const turnOf = ({ project }: TestSpecification) => LAST_PROJECTS.indexOf(project.name);
    return files.toSorted((one, other) => turnOf(one) - turnOf(other) || secondsOf(other) - secondsOf(one));
  }
}
