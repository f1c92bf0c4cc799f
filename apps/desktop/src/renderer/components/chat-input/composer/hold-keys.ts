import { takeFocus } from '@velto/ui/focus';
import type { SendMessageKey } from '@velto/shared/config/types';
import { isSendKey } from '../../../lib/send-key.ts';
import { holdUnsaved } from '../../ui/hold-unsaved.tsx';
import { createPlainField } from '../editor/create-stand-in.ts';
import { findFirstField, type FirstField } from './use-first-field.ts';

/** Takes the keys, unseen, until the composer that they are meant for goes on with them. */
function openFirstField(sendMessageKey: SendMessageKey, sessionId?: string): [FirstField, HTMLTextAreaElement] {
  const first: FirstField = Object.assign(document.createElement('div'), { id: 'first-field', sent: [], sessionId });
  // A page without a composer hides such a field, which then takes no keys.
  Object.assign(first.style, { display: 'block', opacity: '0', pointerEvents: 'none' });
  const field = createPlainField(first, '');
  first.addEventListener('compositionstart', () => (first.isComposing = true));
  first.addEventListener('compositionend', () => (first.isComposing = false));
  first.addEventListener('keydown', (event) => {
    if (!isSendKey(event, sendMessageKey)) return;
    event.preventDefault();
    if (field.value.trim()) first.sent.push(field.value);
    field.value = '';
  });
  document.body.append(first);
  takeFocus(field);
  return [first, field];
}

/** For a composer that is about to be drawn. Answers how to end the wait for it, as whoever turns elsewhere does. */
export function holdKeysFor(sessionId: string, sendMessageKey: SendMessageKey): () => void {
  if (findFirstField()) return () => undefined;
  const [first] = openFirstField(sendMessageKey, sessionId);
  const wait = new AbortController();
  const end = () => {
    wait.abort();
    first.remove();
  };
  const options = { capture: true, passive: true, signal: wait.signal };
  for (const name of ['pointerdown', 'wheel']) document.addEventListener(name, end, options);
  return end;
}

/**
 * A new chat takes a moment to be made. What is written in that moment is meant for it, and would go to the chat that
 * is being left, Enter included. An unseen first field takes it over to the new composer. If the chat can't be made,
 * the words go to the composer that had the focus. Without one a notice keeps them, and `retry` makes a chat with them.
 */
export async function holdKeys<Chat extends { id: string }>(
  sendMessageKey: SendMessageKey,
  making: Promise<Chat>,
  retry: (written: string) => Promise<unknown>,
): Promise<Chat | undefined> {
  const left = document.activeElement as HTMLElement | null;
  // Elsewhere keys have another meaning, and there may be no composer to come.
  if (!left?.matches('body, #root [data-main-composer] *, #root button, #root input') || left.closest('#air'))
    return making;
  // The window's own waits for the same composer.
  if (findFirstField()) return making;
  const [first, field] = openFirstField(sendMessageKey);
  try {
    const chat = await making;
    first.sessionId = chat.id;
    return chat;
  } catch (error) {
    first.remove();
    takeFocus(left);
    const written = [...first.sent, field.value].join('\n');
    const isPlaced =
      !written.trim() || (left.tagName !== 'INPUT' && document.execCommand('insertText', false, written));
    if (isPlaced) throw error;
    return void holdUnsaved(written, retry, error);
  }
}
