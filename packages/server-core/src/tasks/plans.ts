import type { SessionHost } from '@velto/shared/protocol/sessions';
import type { TaskSpec } from '@velto/shared/tasks/spec';
import { needsPlanApproval } from '../runs/ask-session.ts';
import { permissionModeOf } from '../runs/run-deps.ts';

/**
 * Whether the session of a node, or of a replica as in "review#0", stopped with a plan that somebody has to approve.
 */
export function hasOpenPlan(host: SessionHost, spec: TaskSpec, rid: string, sessionId: string | undefined): boolean {
  const node = spec.nodes.find(({ id }) => id === rid.split('#')[0]);
  if (!node || !sessionId) return false;
  return needsPlanApproval(host, sessionId, permissionModeOf(spec, node));
}
