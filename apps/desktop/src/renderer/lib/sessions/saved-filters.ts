import { get, KEYS } from '../storage.ts';
import type { FilterEntries, ListFilters } from './session-filter.ts';

/** By the key of the view. */
export type ViewFiltersMap = Record<string, ListFilters>;

const mapValues = <Value>(record: unknown, change: (value: unknown) => Value): Record<string, Value> =>
  Object.fromEntries(Object.entries(record ?? {}).map(([key, value]) => [key, change(value)]));

/** Before anything could be excluded, a filter was a list of ids. */
const toEntries = (stored: unknown): FilterEntries =>
  Array.isArray(stored) ? Object.fromEntries(stored.map((id) => [id, 'include'])) : ((stored ?? {}) as FilterEntries);

export const toViewFilters = (stored: unknown): ViewFiltersMap =>
  mapValues(stored, (filters) => mapValues(filters, toEntries));

/** What was saved when filters belonged to no workspace, or before that to no view. */
export function readGlobalFilters(): ViewFiltersMap {
  const allSessions = { statuses: get(KEYS.listFilter, []), labels: get(KEYS.labelFilter, []) };
  return toViewFilters({ allSessions, ...get(KEYS.viewFilters, {}) });
}
