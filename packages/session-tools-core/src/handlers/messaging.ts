import { attempt, errorResponse, successResponse, type ToolResult } from '../response.ts';
import type { MessagingBinding, SessionToolContext } from '../types.ts';

const NOT_CONFIGURED = 'Messaging is not configured for this workspace.';

function describeBinding({ platform, channelId, channelName, threadId, enabled }: MessagingBinding): string {
  const topic = threadId === undefined ? '' : ` › Topic #${threadId}`;
  return `- ${platform}: ${channelName || channelId}${topic} (${enabled ? 'active' : 'disabled'})`;
}

export async function handleListMessagingChannels(
  { getMessagingBindings, sessionId: ownId }: SessionToolContext,
  { sessionId = ownId }: { sessionId?: string },
): Promise<ToolResult> {
  if (!getMessagingBindings) return errorResponse(NOT_CONFIGURED);
  return attempt('list messaging channels', () => {
    const lines = getMessagingBindings(sessionId).map(describeBinding);
    if (lines.length === 0) return successResponse(`No messaging channels bound to session ${sessionId}.`);
    return successResponse([`Messaging bindings for session ${sessionId}:`, ...lines].join('\n'));
  });
}

export async function handleUnbindMessagingChannel(
  { unbindMessagingChannel, sessionId }: SessionToolContext,
  { platform }: { platform?: string },
): Promise<ToolResult> {
  if (!unbindMessagingChannel) return errorResponse(NOT_CONFIGURED);
  return attempt('unbind messaging channel', () => {
    const count = unbindMessagingChannel(sessionId, platform);
    if (count === 0) return successResponse('No messaging channels were bound to this session.');
    return successResponse(`Unbound ${count} messaging channel(s) for ${platform || 'all platforms'}.`);
  });
}
