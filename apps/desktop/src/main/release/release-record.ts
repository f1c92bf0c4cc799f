import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';

export const RELEASE_RECORD = 'release.json';

/** What packaging settles. */
export interface ReleaseRecord {
  version: string;
  /** The signed manifest's address, and the public key that it must be signed for. */
  feed?: { url: string; publicKey: string };
  errorReportUrl?: string;
}

/** Undefined in a run from the sources. */
export function readReleaseRecord(root: string): ReleaseRecord | undefined {
  return attempt(() => JSON.parse(readFileSync(join(root, RELEASE_RECORD), 'utf8')) as ReleaseRecord);
}
