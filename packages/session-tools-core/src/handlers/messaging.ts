/*
 * Answers two tool calls about the chat channels bound to a session: one lists them, the other
 * removes them. Both rely on an optional function of the context, give an error result when it is
 * absent, and run the rest inside `attempt`. Listing may look at another session by its id, while
 * unbinding works on the calling session only.
 */
import { z } from 'zod';
import type { MessagingBinding } from '../engine-services.ts';
import { attempt, errorResponse, successResponse, type ToolResult } from '../response.ts';
import type { SessionToolContext } from '../types.ts';
import { sessionId } from './fields.ts';

const NOT_CONFIGURED = 'Messaging is not configured for this workspace.';

function describeBinding({ platform, channelId, channelName, threadId, enabled }: MessagingBinding): string {
  // Only undefined means no topic, so a thread id of 0 would still be shown. An empty channel
  // name, in contrast, falls back to the id.
  const topic = threadId === undefined ? '' : ` › Topic #${threadId}`;
  return `- ${platform}: ${channelName || channelId}${topic} (${enabled ? 'active' : 'disabled'})`;
}

export const ListMessagingChannelsSchema = z.object({ sessionId });

export async function handleListMessagingChannels(
  { getMessagingBindings, sessionId: ownId }: SessionToolContext,
  { sessionId: id = ownId }: z.output<typeof ListMessagingChannelsSchema>,
): Promise<ToolResult> {
  if (!getMessagingBindings) return errorResponse(NOT_CONFIGURED);
  return attempt('list messaging channels', () => {
    const lines = getMessagingBindings(id).map(describeBinding);
    if (lines.length === 0) return successResponse(`No messaging channels bound to session ${id}.`);
    return successResponse([`Messaging bindings for session ${id}:`, ...lines].join('\n'));
  });
}

export const UnbindMessagingChannelSchema = z.object({
  platform: z.string().optional().describe('Only this platform; all when left out'),
});

export async function handleUnbindMessagingChannel(
  { unbindMessagingChannel, sessionId: ownId }: SessionToolContext,
  { platform }: z.output<typeof UnbindMessagingChannelSchema>,
): Promise<ToolResult> {
  if (!unbindMessagingChannel) return errorResponse(NOT_CONFIGURED);
  return attempt('unbind messaging channel', () => {
    const count = unbindMessagingChannel(ownId, platform);
    // Nothing to unbind is a success and not an error, so a repeated call does not fail.
    if (count === 0) return successResponse('No messaging channels were bound to this session.');
    return successResponse(`Unbound ${count} messaging channel(s) for ${platform || 'all platforms'}.`);
  });
}
