import { takeFocus } from '@velto/ui/focus';
import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { matchesHotkey } from '../../actions/hotkeys.ts';
import { findFocusedField, textIn } from '../../lib/focus/aim.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { stopsIn } from '../../lib/focus/stops.ts';

/** What stays in view of the page before. */
const OVERLAP = 0.1;

const DESTINATIONS: Partial<Record<string, (view: HTMLElement) => number>> = {
  PageUp: ({ scrollTop, clientHeight }) => scrollTop - clientHeight * (1 - OVERLAP),
  PageDown: ({ scrollTop, clientHeight }) => scrollTop + clientHeight * (1 - OVERLAP),
  Home: () => 0,
  End: ({ scrollHeight }) => scrollHeight,
};

/** In an empty message these keys would do nothing, so they move the conversation above it. Answers how to end that. */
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

/** Tab leads from the conversation to what can be done with the turns in view, and not to those far above. */
function tabToTurnInView(view: HTMLElement, composerId?: string): void {
  const { top, bottom } = view.getBoundingClientRect();
  const stop = stopsIn(view).find((element) => {
    const place = element.getBoundingClientRect();
    return place.top >= top && place.bottom <= bottom;
  });
  if (stop) takeFocus(stop, { focusVisible: true });
  else dispatchFocusInputEvent({ sessionId: composerId });
}

/** The keys of a conversation that has the focus itself. `composerId` names the composer below it, if several are shown. */
export function readByKeys(event: ReactKeyboardEvent<HTMLElement>, composerId?: string): void {
  const { currentTarget: view } = event;
  if (event.target !== view) return;
  if (matchesHotkey(event.nativeEvent, 'tab')) tabToTurnInView(view, composerId);
  // The browser would select the labels of the whole window, and a copy of the chat would begin with them.
  else if (matchesHotkey(event.nativeEvent, 'mod+a')) getSelection()?.selectAllChildren(view);
  else return;
  event.preventDefault();
}
