import type { SessionHost } from '@velto/shared/protocol/sessions';
import { PLAN_APPROVAL_MESSAGE } from '../sessions/requests/user-requests.ts';
import { isCommand, textWithFiles } from '../sessions/turns/message-records.ts';

/**
 * What was written to a node while it worked, for an attempt that begins in a new chat. It would otherwise undo what
 * the user has corrected. Empty when there is nothing.
 */
export async function tellWrittenBefore(host: SessionHost, sessionIds: readonly string[]): Promise<string> {
  const texts: string[] = [];
  for (const id of sessionIds) {
    const { messages = [] } = (await host.getSession(id)) ?? {};
    const [, ...written] = messages.filter(({ role }) => role === 'user');
    const own = written.filter(({ content }) => content !== PLAN_APPROVAL_MESSAGE && !isCommand(content));
    texts.push(...own.map(textWithFiles));
  }
  if (texts.length === 0) return '';
  return `\n\nThis was written to an earlier attempt while it worked, and holds for you, too. It neither approves a plan nor answers a question of yours:\n\n<earlier_message>\n${texts.join('\n\n')}\n</earlier_message>`;
}
