/*
 * Builds the services through which the tools of one session's agent reach flows and messaging.
 * Each function closes over `own`, the session that the agent belongs to, and takes the workspace
 * from there, so a tool call can't name another one.
 */
import type { FlowServices, MessagingServices } from '@velto/session-tools-core/engine-services';
import { isKnownPlatform, type IMessagingGatewayRegistry } from '@velto/shared/protocol/messaging';
import { reachOf } from '@velto/shared/permissions/reach';
import type { ManagedSession } from '../sessions/types.ts';
import type { WorkspaceRuns } from './workspace-runs.ts';

/** What the tools of a session's agent reach beyond the sessions. */

export function flowServices(runs: WorkspaceRuns, own: ManagedSession): Required<FlowServices> {
  // Asked for at each call and not kept, so the services can be made before a flow runner exists.
  const views = async () => (await runs.flowRunner(own.workspace.id)).views;
  return {
    listFlows: async (search) => (await views()).listFlowSummaries(search),
    getFlowRun: async (slug, runId) => (await views()).runSummary(slug, runId),
    async runFlow(request) {
      // Its instructions reach the steps, and whoever allows the call does not see them.
      const reach = reachOf(own.workingDirectory, own.agentWords);
      // An agent reads the words.
      const { said: _said, ...result } = await runs.invokeFlow(own.workspace.id, {
        ...request,
        taken: reach && { reach, variables: [own.workingDirectory ?? ''] },
        invokedBy: { kind: 'session', id: own.id },
        callerSessionId: own.id,
        notifySessionId: own.id,
        callerCwd: own.workingDirectory,
      });
      return result;
    },
  };
}

export type Messaging = Pick<IMessagingGatewayRegistry, 'getBindings' | 'unbindSession'>;

export function messagingServices(messaging: Messaging, own: ManagedSession): Required<MessagingServices> {
  return {
    getMessagingBindings: (sessionId) =>
      messaging.getBindings(own.workspace.id).filter((binding) => binding.sessionId === sessionId),
    // Always unbinds `own`, whatever session id is passed. The name of the platform may be in any
    // case, and an unknown one throws before anything is unbound; without a name, undefined is
    // passed on as the platform.
    unbindMessagingChannel(_sessionId, given) {
      const platform = given?.toLowerCase() || undefined;
      if (platform !== undefined && !isKnownPlatform(platform)) throw new Error(`Unknown messaging platform: ${given}`);
      return messaging.unbindSession(own.workspace.id, own.id, platform);
    },
  };
}
