import type { SendMessageKey } from '@velto/shared/config/types';
import { createPlainField } from '../editor/create-stand-in.ts';
import { findFirstField, type FirstField } from './use-first-field.ts';

/**
 * A new chat takes a moment to be made. What is written in that moment is meant for it, and would go to the chat that
 * is being left, Enter included. An unseen first field takes it over to the new composer.
 */
export async function holdKeys<Chat extends { id: string }>(
  sendMessageKey: SendMessageKey,
  making: Promise<Chat>,
): Promise<Chat> {
  const left = document.activeElement as HTMLElement | null;
  // Elsewhere than there or on the clicked button keys have another meaning, and there may be no composer to come.
  if (!left?.matches('#root [data-main-composer] *, #root button') || left.closest('#air')) return making;
  // The window's own waits for the same composer.
  if (findFirstField()) return making;
  const first: FirstField = Object.assign(document.createElement('div'), { id: 'first-field', sent: [] });
  Object.assign(first.style, { opacity: '0', pointerEvents: 'none' });
  const field = createPlainField(first, '');
  first.addEventListener('compositionstart', () => (first.isComposing = true));
  first.addEventListener('compositionend', () => (first.isComposing = false));
  first.addEventListener('keydown', (event) => {
    const isSendKey = event.ctrlKey || event.metaKey || (sendMessageKey === 'enter' && !event.shiftKey);
    if (event.key !== 'Enter' || event.isComposing || !isSendKey) return;
    event.preventDefault();
    if (field.value.trim()) first.sent.push(field.value);
    field.value = '';
  });
  document.body.append(first);
  field.focus();
  try {
    const chat = await making;
    first.sessionId = chat.id;
    return chat;
  } catch (error) {
    first.remove();
    left.focus();
    document.execCommand('insertText', false, [...first.sent, field.value].join('\n'));
    throw error;
  }
}
