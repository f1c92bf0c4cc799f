import { beforeClose } from './before-close.ts';

/** A form in which something was typed that is kept nowhere else: it goes with its dialog or screen. */
export const TYPED_FORM = 'form[data-typed]';

/** An input that takes no text. Who has only looked at another choice has typed nothing. */
export const CHOICE = '[type=radio], [type=checkbox]';

/** The fields that hold it, also those that a later step of the form has taken the place of. */
const typedFields = new WeakMap<Element, Set<EventTarget>>();

const isEmptied = (field: EventTarget): boolean =>
  'value' in field ? field.value === '' : (field as Element).textContent === '';

/** For `onInput` of whatever holds such forms. */
export function noteTyping({ target }: { target: EventTarget }): void {
  const form = (target as Element).closest('form');
  if (!form || (target as Element).matches(CHOICE)) return;
  const fields = typedFields.get(form) ?? new Set();
  typedFields.set(form, fields);
  if (isEmptied(target)) fields.delete(target);
  else fields.add(target);
  form.toggleAttribute('data-typed', fields.size > 0);
}

beforeClose(() => !document.querySelector(TYPED_FORM));

export const hasTypedDialog = (): boolean =>
  document.querySelector(`[data-slot=dialog-content] ${TYPED_FORM}`) !== null;

const dialogs = new Set<() => void>();

/** For a dialog that may hold such a form: it is closed once the user has given up what was typed. */
export function closeWhenGivenUp(close: () => void): () => void {
  dialogs.add(close);
  return () => void dialogs.delete(close);
}

export function giveUpTyped(): void {
  for (const close of dialogs) close();
}
