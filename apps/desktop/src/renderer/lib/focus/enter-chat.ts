import { takeFocus } from '@velto/ui/focus';
import { findFocusedField } from './aim.ts';

/**
 * The key that leads to a chat's message leads from there to what one answers or reads. Answers whether it has: else the
 * message is meant.
 */
export function enterChat(chat: Element | null, isFromStart = false): boolean {
  // No other key leads to what stands before the composer. Its fields are a Tab away: who means to write still can.
  const question = [...(chat?.querySelectorAll<HTMLElement>('[data-asks]') ?? [])].at(-1);
  if (question && !question.contains(document.activeElement)) {
    takeFocus(question);
    return true;
  }
  const conversation = chat?.querySelector<HTMLElement>('[role=log][tabindex="0"]');
  const isWriting = chat?.contains(findFocusedField() ?? null);
  if (!conversation || !(isFromStart || isWriting)) return false;
  takeFocus(conversation, { focusVisible: true });
  return true;
}
