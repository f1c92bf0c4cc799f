import { isTextField } from '../../actions/keybinding-context.ts';
import { isLetter, isModifier } from '../focus/aim.ts';

/** Where a letter means nothing. Lists and the canvas have letters of their own. */
const MUTE = 'body, button:not([role]), [data-panel-role], [data-slot="dialog-content"]';

const isMute = (target: EventTarget | null): boolean => target instanceof Element && target.matches(MUTE);

/** A secret takes only what is typed into it, as does an answer to an agent. */
const takesWords = (field: HTMLElement): boolean => !field.matches('[type=password], :read-only, [data-asks] *');

/** A busy machine may take that long to show one. Any press for something else ends the wait. */
const SLOWEST_FIELD_MS = 3000;

/** What was typed without a longer pause. */
function createWords(patience: number) {
  let text = '';
  let at = 0;
  const read = ({ timeStamp }: Event, longest = patience): string => (timeStamp - at < longest ? text : '');
  return {
    read,
    add(event: KeyboardEvent) {
      text = read(event) + event.key;
      at = event.timeStamp;
    },
    forget: () => void (text = ''),
  };
}

/** Letters choose in a menu. Those that no entry begins with are words that were meant for something else. */
function isStrayInMenu(entry: Element, words: string): boolean {
  // The same letter again and again goes through the entries that begin with it.
  const typed = /^(.)\1+$/u.test(words) ? words[0]! : words;
  return !entry.textContent.trim().toLowerCase().startsWith(typed.toLowerCase());
}

/**
 * What opens a field may take a moment, in which somebody already writes. Their words wait for the field. A space among
 * them would press the button that they have just used, which opens its menu again, for the next letters to choose in.
 * Answers how to end this.
 */
export function keepEarlyWords(): () => void {
  /** After that a space or Enter is no part of them any more. */
  const lost = createWords(1000);
  /** As long as a menu remembers them itself. */
  const inMenu = createWords(750);

  const isMisdirected = (event: KeyboardEvent): boolean => {
    if (isMute(event.target)) return lost.read(event) !== '';
    const entry = isTextField(event.target) ? null : (event.target as Element).closest?.('[role^=menu]');
    const words = inMenu.read(event);
    return Boolean(entry && words && isStrayInMenu(entry, words));
  };
  const holdPress = (event: KeyboardEvent) => {
    // A command has a field of its own in mind.
    if (event.ctrlKey || event.metaKey) lost.forget();
    if (isModifier(event)) return;
    if (/^(?: |Enter)$/.test(event.key) && isMisdirected(event)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      if (event.key === ' ' && isMute(event.target)) lost.add(event);
    }
    const isPartOfWords = event.key === ' ' ? inMenu.read(event) : isLetter(event) && event.key.length === 1;
    if (isPartOfWords) inMenu.add(event);
    else inMenu.forget();
  };
  // After all others, which may have a use for the letter, or another place for it.
  const note = (event: KeyboardEvent) => {
    if (isModifier(event)) return;
    const isLost = isLetter(event) && event.key.length === 1 && !event.defaultPrevented && isMute(event.target);
    if (isLost && isMute(document.activeElement)) lost.add(event);
    else lost.forget();
  };
  const bringWords = (event: FocusEvent) => {
    const words = lost.read(event, SLOWEST_FIELD_MS);
    if (!words || !isTextField(event.target) || !takesWords(event.target)) return;
    lost.forget();
    // Some fields select their text as they open.
    queueMicrotask(() => document.execCommand('insertText', false, words));
  };
  const end = new AbortController();
  const { signal } = end;
  addEventListener('keydown', holdPress, { capture: true, signal });
  addEventListener('keydown', note, { signal });
  addEventListener('focusin', bringWords, { signal });
  addEventListener('pointerdown', lost.forget, { capture: true, signal });
  return () => end.abort();
}
