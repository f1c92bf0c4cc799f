import { takeFocus } from '@velto/ui/focus';
import { matchesHotkey } from '../../actions/hotkeys.ts';
import { findFocusedField, textIn } from '../../lib/focus/aim.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';

/** What stays in view of the page before. */
const OVERLAP = 0.1;

const DESTINATIONS: Partial<Record<string, (view: HTMLElement) => number>> = {
  PageUp: ({ scrollTop, clientHeight }) => scrollTop - clientHeight * (1 - OVERLAP),
  PageDown: ({ scrollTop, clientHeight }) => scrollTop + clientHeight * (1 - OVERLAP),
  Home: () => 0,
  End: ({ scrollHeight }) => scrollHeight,
};

/** These mean nothing in an empty message, and so the conversation above it. Answers how to end it. */
export function scrollFromEmptyMessage(view: HTMLElement): () => void {
  const chat = view.parentElement!;
  const listen = (event: KeyboardEvent) => {
    const top = DESTINATIONS[event.key]?.(view);
    const field = findFocusedField();
    const isEmpty = field?.closest('[data-editor]') && chat.contains(field) && textIn(field) === '';
    if (top === undefined || !isEmpty || event.shiftKey || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    event.stopPropagation();
    view.scrollTop = top;
  };
  // Before the editor, for which they move a caret.
  chat.addEventListener('keydown', listen, { capture: true });
  return () => chat.removeEventListener('keydown', listen, { capture: true });
}

const STOPS = 'a[href], button:enabled, summary, input:enabled, [tabindex="0"]';

/** Tab leads from the conversation to what can be done with the turns in view, and not to those far above. */
export function tabToTurnInView(event: KeyboardEvent, view: HTMLElement): void {
  if (event.target !== view || !matchesHotkey(event, 'tab')) return;
  const { top, bottom } = view.getBoundingClientRect();
  const stop = [...view.querySelectorAll<HTMLElement>(STOPS)].find((element) => {
    const place = element.getBoundingClientRect();
    return place.top >= top && place.bottom <= bottom && element.checkVisibility({ visibilityProperty: true });
  });
  event.preventDefault();
  if (stop) takeFocus(stop, { focusVisible: true });
  else dispatchFocusInputEvent();
}
