import type { SessionMeta } from '../../atoms/session-meta.ts';

const TITLE_LENGTH = 50;
const PREVIEW_LENGTH = 88;

const oneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();
const cut = (text: string, length: number): string => (text.length > length ? `${text.slice(0, length)}…` : text);

type Titled = Pick<SessionMeta, 'name' | 'preview'>;

/** The name, else the start of the first message, else `fallback`. */
export function getSessionTitle({ name, preview }: Titled, fallback: string): string {
  if (name?.trim()) return name.trim();
  const text = oneLine(preview ?? '');
  return text ? cut(text, TITLE_LENGTH) : fallback;
}

/** Nothing when it would only repeat the title. */
export function getSessionPreviewText(session: Titled): string {
  const text = oneLine(session.preview ?? '');
  return !text || getSessionTitle(session, '').startsWith(text.slice(0, TITLE_LENGTH)) ? '' : cut(text, PREVIEW_LENGTH);
}
