import { i18n } from '@velto/shared/i18n/instance';
import { confirmForeignText } from '../../ui/confirm-foreign-text.tsx';

/** Whoever still writes in the program that a link came from would send its text with their next Enter. */
const unreadChats = new Set<string>();
/** A press tells that somebody looks at this window, as does a yes to the text. */
const noteReader = (): void => unreadChats.clear();
document.addEventListener('pointerdown', noteReader, true);

/** For a text that another program's link fills in. */
export const noteLinkedText = (sessionId: string): void => void unreadChats.add(sessionId);
export const isLinkedTextUnread = (sessionId = ''): boolean => unreadChats.has(sessionId);

export async function confirmLinkedText(text: string): Promise<boolean> {
  const isApproved = await confirmForeignText({
    title: i18n.t('link.sendTitle'),
    body: i18n.t('link.sendBody'),
    text,
    confirmLabel: i18n.t('common.send'),
  });
  if (isApproved) noteReader();
  return isApproved;
}
