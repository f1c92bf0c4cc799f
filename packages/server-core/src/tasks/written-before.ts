import type { Message } from '@velto/core/index';
import { asksTheUser } from '@velto/core/message-rules';
import type { SessionHost } from '@velto/shared/protocol/sessions';
import { quoteAnswer } from '../runs/prompt-parts.ts';
import { PLAN_APPROVAL_MESSAGE } from '../sessions/agent-services/hand-offs.ts';
import { isCommand, textWithFiles } from '../sessions/records/message-records.ts';

/** Older files tell it by its words alone. */
const approvesPlan = ({ purpose, content }: Message): boolean =>
  purpose ? purpose === 'plan_approval' : content === PLAN_APPROVAL_MESSAGE;

/** With the question or plan that a message answers: "Yes" alone says nothing, or something else. */
function writtenIn(messages: readonly Message[]): string[] {
  const said = messages.filter((message) => message.role === 'user' || asksTheUser(message));
  const own = said.filter((message) => message.role === 'user' && !approvesPlan(message));
  // The first is the task itself.
  const written = own.slice(1).filter(({ content }) => !isCommand(content));
  return written.map((message) => {
    const before = said[said.indexOf(message) - 1];
    const question = before && asksTheUser(before) && quoteAnswer('asked', 'by="the earlier attempt"', before.content);
    return [question, `<earlier_message>\n${textWithFiles(message)}\n</earlier_message>`].filter(Boolean).join('\n');
  });
}

/**
 * What was written to a node while it worked, for an attempt that begins in a new chat. It would otherwise undo what
 * the user has corrected. Empty when there is nothing.
 */
export async function tellWrittenBefore(host: SessionHost, sessionIds: readonly string[]): Promise<string> {
  const chats = await Promise.all(sessionIds.map((id) => host.getSession(id)));
  const texts = chats.flatMap((chat) => writtenIn(chat?.messages ?? []));
  if (texts.length === 0) return '';
  return `\n\nThis was written to an earlier attempt while it worked, and holds for you, too. It neither approves a plan nor answers a question of yours:\n\n${texts.join('\n\n')}`;
}
