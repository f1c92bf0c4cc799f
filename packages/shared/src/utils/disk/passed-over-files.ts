import { existsSync } from 'node:fs';
import { stampOfFile } from './files.ts';

/** By path, the state that each was in when it could not be read. */
const stamps = new Map<string, ReturnType<typeof stampOfFile>>();

/** For a damaged file whose thing is left out of its list. The user must hear of it, or they take it for lost. */
export function notePassedOverFile(path: string): void {
  if (existsSync(path)) stamps.set(path, stampOfFile(path));
}

/** Without those that have been edited or removed since. */
export const getPassedOverFiles = (): string[] =>
  [...stamps].filter(([path, stamp]) => stampOfFile(path) === stamp).map(([path]) => path);
