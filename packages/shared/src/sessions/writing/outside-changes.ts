import { isDeepStrictEqual } from 'node:util';
import { expandPath } from '../../utils/paths.ts';
import { fieldsWith, type FieldWith } from '../fields.ts';
import type { SessionMetadataChanges } from '../operations/metadata-events.ts';
import type { SessionHeader } from '../types.ts';

/** Another process may set them while this one holds the session; the rest belongs to whoever runs it. */
const SHARED_FIELDS = fieldsWith('changedBy');

type SharedField = FieldWith<'changedBy'>;

/** What somebody else changed in the file since this process last knew its header. */
export function findOutsideChanges(known: SessionHeader, disk: SessionHeader): SharedField[] {
  return SHARED_FIELDS.filter((field) => !isDeepStrictEqual(known[field], disk[field]));
}

/** The given fields with their values on disk, in the form that sessions in memory hold. */
export function readChanges(disk: SessionHeader, fields: readonly SharedField[]): SessionMetadataChanges {
  const changes: Record<string, unknown> = {};
  for (const field of fields) {
    const value = disk[field];
    changes[field] = field === 'workingDirectory' && typeof value === 'string' ? expandPath(value) : value;
  }
  return changes;
}
