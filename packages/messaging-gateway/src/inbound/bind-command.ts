/*
 * Ties a chat to a session that already exists, at once when an argument names it, or else by
 * offering the recent ones as buttons or as a numbered list. A typed choice and a pressed button
 * both end in the same bind step, so they keep the same rules. The reply text is returned for the
 * caller to send, and a failure to bind is left for the caller to catch.
 */
import type { ChatAdapter, IncomingMessage } from '../adapters/contract.ts';
import { chatOf, type Chat } from '../chat.ts';
import { displayName, findSession, type GatewayContext } from '../context.ts';
import type { SessionSummary } from '../sessions.ts';

const MAX_RECENT_SESSIONS = 10;
const MAX_LABEL_LENGTH = 30;

function getRecentSessions({ sessions, workspaceId }: GatewayContext): SessionSummary[] {
  // The filter comes first and also makes a new array, so the sort, which works in place, leaves
  // the array from getSessions alone.
  return sessions
    .getSessions(workspaceId)
    .filter(({ isArchived, hidden }) => !isArchived && !hidden)
    .sort((a, b) => b.lastMessageAt - a.lastMessageAt)
    .slice(0, MAX_RECENT_SESSIONS);
}

/** Gives the reply; nothing when there is no such session for a chat to choose. */
export function bindChat(
  context: GatewayContext,
  chat: Chat & { senderId: string },
  sessionId: string,
  channelName?: string,
): string | undefined {
  const session = findSession(context, sessionId);
  // A hidden session gets the same answer as a missing one. isArchived is not looked at here,
  // though the recent list leaves such sessions out.
  if (!session || session.hidden) return undefined;
  context.bindings.bind(context.workspaceId, sessionId, chat, channelName);
  context.log.info('chat bound to existing session', { event: 'chat_bound', sessionId, ...chatOf(chat) });
  return `Bound to "${displayName(session)}"`;
}

/** Gives the reply; nothing when it has sent buttons. */
export async function runBindCommand(
  context: GatewayContext,
  adapter: ChatAdapter,
  message: IncomingMessage,
  argument: string,
): Promise<string | undefined> {
  const recent = getRecentSessions(context);
  if (argument) {
    // Numbers count from 1 in the list as it stands now: "2" takes recent[1]. "0", or a number
    // past the end, finds nothing and is then tried as a session id.
    const numbered = /^\d+$/.test(argument) ? recent[Number(argument) - 1] : undefined;
    return bindChat(context, message, numbered?.id ?? argument, message.senderName) ?? `Session not found: ${argument}`;
  }
  if (recent.length === 0) return 'No sessions found. Use /new to create one.';

  const { inlineButtons, maxButtons } = adapter.capabilities;
  if (!inlineButtons) return numberedList(recent);
  // The slice can cut a character of two code units in half, and toWellFormed replaces the half
  // that is left over.
  const buttons = recent.slice(0, maxButtons).map((session) => ({
    id: `bind:${session.id}`,
    label: displayName(session).slice(0, MAX_LABEL_LENGTH).toWellFormed(),
    data: session.id,
  }));
  // When the buttons can't be sent, the same sessions go out as numbered text instead of an error.
  return adapter.sendButtons(message.channelId, 'Recent sessions:', buttons, { threadId: message.threadId }).then(
    () => undefined,
    () => numberedList(recent),
  );
}

function numberedList(sessions: SessionSummary[]): string {
  // The ids of a day begin alike.
  const lines = sessions.map(({ name, id }, index) => `${index + 1}. ${name ? `${name} (${id})` : id}`);
  const hint = 'Use /bind <number> to connect, or /bind <session-id> if you already know it.';
  return ['Recent sessions:', ...lines, '', hint].join('\n');
}
