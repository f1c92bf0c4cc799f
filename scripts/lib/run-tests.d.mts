export interface FileResult {
  passed: number;
  skipped: number;
  failures: string[];
  /** Of tests that passed when they were tried again by themselves. */
  secondTries: string[];
}

export function tryFiles(run: (files: string[]) => Record<string, FileResult>, tries: number): FileResult;
