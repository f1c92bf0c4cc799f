import type { Message } from '@velto/core/index';
import { asksTheUser, isFromUser } from '@velto/core/message-rules';
import { briefing } from '@velto/shared/colleagues/briefings';
import { readColleague } from '@velto/shared/colleagues/storage';
import { existsSync } from 'node:fs';
import { type EngineText, say } from '@velto/shared/i18n/say';
import {
  lastFinalReply,
  sinceCleared,
  isCommand,
  isCutOffRecord,
  endedEarly,
  textWithFiles,
  isBriefed,
} from '../records/message-records.ts';
import type { SessionAgent } from '../agent.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

export const BEFORE_REQUEST =
  'The user wrote this before they could see your latest plan or question. It neither approves the plan nor answers the question.';

export const STILL_UNANSWERED =
  'This is not from the user. They have neither approved your latest plan nor answered your latest question; ask again where you need that.';

/** They may have read its beginning, and answer that. */
const BEFORE_ANSWER =
  'The user wrote this before your latest answer was complete. A mere "yes" or "go on" is no answer to what you ask there.';

/**
 * What an agent must know of a message that waited while it said this. A "yes" would otherwise be taken for one to what
 * it has come up with meanwhile, and most questions stand at the end of an answer.
 */
export function noteOnUnseen(said: readonly Message[]): string | undefined {
  const known = sinceCleared([...said]);
  if (known.some(asksTheUser)) return BEFORE_REQUEST;
  return /[?？]/.test(lastFinalReply(known)?.content ?? '') ? BEFORE_ANSWER : undefined;
}

export const tellUnanswered = (texts: string[]): string =>
  `The user wrote this before, and was cut off before you could answer; it may not have reached you. Where their message below says something else, that one holds:\n\n<earlier_message>\n${texts.join('\n\n')}\n</earlier_message>`;

/** An agent that waits for a permission takes the end of the application for a no. */
const NOT_REFUSED =
  'Your last turn was cut off by the end of the application, and not by the user. Where a call there reads as if they had refused it, they had not answered.';

const NOT_USERS = 'Not from the user, but from another agent or a run:\n';

interface Unanswered {
  note?: string;
  /** The agent has the message itself already, from an earlier try. */
  isHeld?: boolean;
}

/**
 * What the user wrote right before a message, and was cut off before any answer. The agent may never have heard of it,
 * and would not know what to go on with. What it has heard isn't told again: it would grow with each new try.
 */
export async function unansweredBefore(
  session: ManagedSession,
  send: QueuedSend,
  agent: SessionAgent,
): Promise<Unanswered> {
  const { messages, branchFromMessageId } = session;
  const index = messages.findIndex(({ id }) => id === send.messageId);
  if (index < 0) return {};
  const earlier = messages.slice(0, index).filter(({ isQueued }) => !isQueued);
  const answered = earlier.findLastIndex(({ role, content }) =>
    role === 'user' ? isCommand(content) : role !== 'info' && role !== 'error' && role !== 'status',
  );
  const unanswered = earlier.slice(answered + 1).filter(({ role }) => role === 'user');
  // A branch can end with a question, and its agent is given the history.
  const last = earlier.at(-1);
  if (!last || last.id === branchFromMessageId) return {};
  const message = messages[index]!;
  const { isHeld, note } = await besidesHeld([...unanswered, ...earlierTries(message, earlier)], message, agent);
  const turn = earlier.slice(earlier.findLastIndex(({ role }) => role === 'user'));
  const isCutOff = isCutOffRecord(last) && turn.some(({ role }) => role === 'tool');
  return { isHeld, note: note ?? (isCutOff ? NOT_REFUSED : undefined) };
}

/** The same message, sent before and answered in part at best. */
function earlierTries(message: Message, earlier: Message[]): Message[] {
  const sent = earlier.flatMap(({ role }, index) => (role === 'user' ? index : []));
  const lastEnded = sent.findLastIndex((start, turn) => !endedEarly(earlier.slice(start + 1, sent[turn + 1])));
  const own = textWithFiles(message);
  return sent.slice(lastEnded + 1).flatMap((start) => (textWithFiles(earlier[start]!) === own ? earlier[start]! : []));
}

async function besidesHeld(sent: Message[], message: Message, agent: SessionAgent): Promise<Unanswered> {
  if (sent.length === 0) return {};
  const written = sent.map((one) => {
    const whole = textWithFiles(one);
    return { text: one.content, writtenAt: one.timestamp, whole, told: isFromUser(one) ? whole : NOT_USERS + whole };
  });
  const held = (await agent.findHeldMessages?.(written)) ?? new Set();
  const own = textWithFiles(message);
  const isHeld = written.some((one) => one.whole === own && held.has(one));
  const unheard = new Set(written.filter((one) => !held.has(one) && one.whole !== own).map(({ told }) => told));
  return { isHeld, ...(unheard.size > 0 && { note: tellUnanswered([...unheard]) }) };
}

/** "/clear" also takes what a colleague was told ahead of the chat, which goes on under the colleague's name. */
export function briefedAnew({ colleagueId, messages, workspace }: ManagedSession): string | undefined {
  const isCleared = sinceCleared(messages).length < messages.length;
  if (!colleagueId || !isCleared || isBriefed(messages, isCommand)) return undefined;
  const colleague = readColleague(workspace.rootPath, colleagueId);
  return colleague ? briefing(colleague) : undefined;
}

/**
 * The session's folder was moved or deleted, or its drive is away. Its agent would write elsewhere as if nothing were
 * wrong, or into a new folder that hides the real one. Gives what the agent is told; the user hears of it once.
 */
export function noteMissingFolder(session: ManagedSession, warn: (message: EngineText) => void): string | undefined {
  const { workingDirectory: folder, missingFolder: toldOf } = session;
  session.missingFolder = folder && !existsSync(folder) ? folder : undefined;
  if (!session.missingFolder) return undefined;
  if (toldOf !== folder) warn(say('engine.folder.notFound', { path: session.missingFolder }));
  return `The working directory ${folder} cannot be found at the moment. Don't make it anew, and ask the user where it is before you write its files anywhere else.`;
}
