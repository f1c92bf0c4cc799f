import { isRecord } from '../../utils/is-record.ts';
import type { JsonObject } from '../metadata-fields.ts';

/** A list's records; none when the value is no list. Entries of any other kind are the API's to judge. */
export const recordsOf = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.filter(isRecord) : []);

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
