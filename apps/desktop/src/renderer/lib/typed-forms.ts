import { beforeClose } from './before-close.ts';

/** A form in which something was typed that is kept nowhere else: it goes with its dialog or screen. */
export const TYPED_FORM = 'form[data-typed]';

/** For `onInput` of whatever holds such forms. */
export const noteTyping = ({ target }: { target: EventTarget }): void =>
  (target as Element).closest('form')?.setAttribute('data-typed', '');

beforeClose(() => !document.querySelector(TYPED_FORM));

export const hasTypedDialog = (): boolean =>
  document.querySelector(`[data-slot=dialog-content] ${TYPED_FORM}`) !== null;
