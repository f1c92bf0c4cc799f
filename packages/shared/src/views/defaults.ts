/*
 * Supplies the four views with which a workspace starts and to which it falls back when its file
 * can't be read.
 */
import type { ViewConfig } from './types.ts';

export function getDefaultViews(): ViewConfig[] {
  // Each call builds new objects, so callers share none. An expression may name only fields of
  // `EMPTY_CONTEXT`; with another name its view would match nothing.
  return [
    {
      id: 'view-new',
      name: 'New',
      description: 'Sessions with unread messages',
      color: 'accent',
      expression: 'hasUnread == true',
    },
    {
      id: 'view-plan',
      name: 'Plan',
      description: 'Sessions with a pending plan awaiting approval',
      color: 'info',
      expression: 'hasPendingPlan == true',
    },
    {
      id: 'view-explore',
      name: 'Explore',
      description: 'Sessions in Explore (read-only) mode',
      color: 'foreground/50',
      expression: 'permissionMode == "safe"',
    },
    {
      id: 'view-processing',
      name: 'Processing',
      description: 'Sessions where the agent is currently running',
      color: 'success',
      expression: 'isProcessing == true',
    },
  ];
}
