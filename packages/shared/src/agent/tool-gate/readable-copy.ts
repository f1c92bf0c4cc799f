import { expandPath } from '../../utils/paths.ts';
import { messageOf } from '../../utils/message-of.ts';
import type { BackendConfig } from '../backend/types.ts';

export type ReadVerdict = { redirectTo: string } | { refuse: string };

/** What the model gets to read in place of a file whose bytes say nothing to it. */
export async function findReadableCopy(
  filePath: unknown,
  readsItself: readonly string[],
  onFileRead: BackendConfig['onFileRead'],
): Promise<ReadVerdict | undefined> {
  if (typeof filePath !== 'string' || !onFileRead) return undefined;
  try {
    const copy = await onFileRead(expandPath(filePath), readsItself);
    return copy ? { redirectTo: copy } : undefined;
  } catch (error) {
    return { refuse: `This file could not be read: ${messageOf(error)}` };
  }
}
