/*
 * Builds one string key from a workspace, a filter and a grouping; `|` and `=` separate its parts,
 * so ids are percent-encoded before they go in.
 */
import type { SessionFilter } from '../../../../shared/navigation-state.ts';

export interface CollapsedGroupScopeOptions {
  workspaceId?: string;
  currentFilter?: SessionFilter;
  groupingMode: 'date' | 'status' | 'unread' | 'project' | 'folder';
}

export function serializeSessionFilterForScope(filter?: SessionFilter): string {
  if (filter?.kind === 'state') return `state:${encodeURIComponent(filter.stateId)}`;
  if (filter?.kind === 'label') return `label:${encodeURIComponent(filter.labelId)}`;
  if (filter?.kind === 'view') return `view:${encodeURIComponent(filter.viewId)}`;
  // Other kinds stand by their bare name, and a missing filter shares the key of `allSessions`.
  return filter?.kind ?? 'allSessions';
}

/** Under this the list remembers its collapsed groups, apart for each workspace, filter and grouping. */
export function buildCollapsedGroupsScopeSuffix(options: CollapsedGroupScopeOptions): string {
  const workspace = encodeURIComponent(options.workspaceId || 'global');
  return `ws=${workspace}|filter=${serializeSessionFilterForScope(options.currentFilter)}|group=${options.groupingMode}`;
}
