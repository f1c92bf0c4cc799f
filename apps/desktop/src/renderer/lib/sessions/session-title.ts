import type { Message } from '@velto/core/index';
import { namesChat } from '@velto/core/message-rules';
import { i18n } from '@velto/shared/i18n/instance';
import { MENTIONED_PATH } from '@velto/shared/mentions/index';
import { startOfMessage } from '@velto/shared/sessions/format/preview';

const TITLE_LENGTH = 50;
const PREVIEW_LENGTH = 88;
/** Names also come from models and files. No place shows more. */
const LONGEST_NAME = 1000;

/** A whole session, or what a list knows of it. */
interface Titled {
  name?: string;
  preview?: string;
  messages?: readonly Pick<Message, 'role' | 'content' | 'purpose'>[];
}

/** Stands as the name that its chip shows. A preview may end in the middle of one. */
const MENTION = new RegExp(`\\[(?:file|folder|skill|source|colleague):${MENTIONED_PATH}(?:\\]|$)`, 'g');

const clean = (text = ''): string =>
  startOfMessage(text)
    .replaceAll(/<[^<>]+>/g, '')
    .replaceAll(MENTION, (_token, target: string) => target.split(/[\\/:]/).findLast(Boolean) ?? '')
    .replaceAll(/\s+/g, ' ')
    .trim();

/** Never ends in half an emoji. */
const startOf = (text: string, length: number): string => text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');

/** An automatic capital makes "Https://" of a pasted link. */
const lowerScheme = (title: string): string =>
  title.replace(/^(?:https?|mailto|file|ftp):/i, (scheme) => scheme.toLowerCase());

const firstQuestion = ({ messages }: Titled) =>
  messages?.find((message) => message.role === 'user' && namesChat(message))?.content;

/** The name, else the start of the first message, else `fallback`. */
export function getSessionTitle(session: Titled, fallback?: string): string {
  const name = session.name?.trim();
  if (name) return lowerScheme(startOf(name, LONGEST_NAME));
  const text = clean(firstQuestion(session)) || clean(session.preview);
  if (!text) return fallback ?? i18n.t('session.defaultTitle');
  return lowerScheme(text.length > TITLE_LENGTH ? `${startOf(text, TITLE_LENGTH)}…` : text);
}

function withoutTitle(text: string, title: string): string {
  if (!title || text.slice(0, title.length).toLowerCase() !== title.toLowerCase()) return text;
  // A title that was cut inside a word or a link takes the rest of it along.
  return text.slice(title.length).replace(/^\S*[\s\-–—:|·•]*/, '');
}

/** The second line of a row: what the first message says beyond the title. Empty when that is nothing. */
export function getSessionPreviewText(session: Titled, maxLength = PREVIEW_LENGTH): string {
  const whole = clean(session.preview || firstQuestion(session));
  const title = getSessionTitle(session, '').replace(/…$/, '');
  const text = withoutTitle(whole, clean(title));
  return text.length > maxLength ? `${startOf(text, maxLength).trimEnd()}…` : text;
}
