import { findOpenModal, hasOpenOverlay } from '../lib/focus/overlays.ts';

export type FocusZoneId = 'sidebar' | 'navigator' | 'chat';

export interface KeybindingContext {
  inputFocus: boolean;
  /** In the text of a message, and not at one of its composer's buttons. */
  messageFocus: boolean;
  /** On a row of a list, or nowhere. From anywhere else Tab leads on to the next control. */
  rowFocus: boolean;
  hasSelection: boolean;
  chatFocus: boolean;
  navigatorFocus: boolean;
  sidebarFocus: boolean;
  menuOpen: boolean;
  modalOpen: boolean;
  terminalFocus: boolean;
  dialogFormFocus: boolean;
  airOpen: boolean;
}

/** No drawn state: every change of focus would redraw all mounted panels. */
let currentZone: FocusZoneId | null = 'chat';
const zoneListeners = new Set<() => void>();

export const getCurrentZone = (): FocusZoneId | null => currentZone;

export function setCurrentZone(zone: FocusZoneId | null): void {
  currentZone = zone;
  for (const listener of zoneListeners) listener();
}

export function onZoneChange(listener: () => void): () => void {
  zoneListeners.add(listener);
  return () => void zoneListeners.delete(listener);
}

document.addEventListener('focusin', ({ target }) => {
  const zone = (target as Element | null)?.closest?.('[data-focus-zone]');
  if (zone) setCurrentZone(zone.getAttribute('data-focus-zone') as FocusZoneId);
});

export function isTextField(target: EventTarget | null): target is HTMLElement {
  const element = target as HTMLElement | null;
  return element?.tagName === 'INPUT' || element?.tagName === 'TEXTAREA' || element?.isContentEditable === true;
}

function hasSelectedText(target: HTMLElement): boolean {
  if (target.isContentEditable) return String(window.getSelection() ?? '') !== '';
  const { selectionStart, selectionEnd } = target as HTMLInputElement;
  return typeof selectionStart === 'number' && typeof selectionEnd === 'number' && selectionStart !== selectionEnd;
}

/** Closed, it stays in the page. */
export const isOnCanvas = (): boolean => document.getElementById('air')?.inert === false;

export function getKeybindingContext({ target }: KeyboardEvent): KeybindingContext {
  const inputFocus = isTextField(target);
  return {
    inputFocus,
    messageFocus: inputFocus && target.closest('[data-editor]') !== null,
    hasSelection: inputFocus && hasSelectedText(target),
    rowFocus: (target as Element | null)?.matches?.('body, [data-focus-zone="navigator"] [role="option"]') ?? false,
    chatFocus: currentZone === 'chat',
    navigatorFocus: currentZone === 'navigator',
    sidebarFocus: currentZone === 'sidebar',
    terminalFocus: inputFocus && target.closest('[data-terminal]') !== null,
    dialogFormFocus: inputFocus && target.closest('[data-slot=dialog-content] form') !== null,
    // Computed when it is read: the search of the whole page must hold up no typed letter.
    get menuOpen() {
      return hasOpenOverlay();
    },
    get modalOpen() {
      return findOpenModal() !== undefined;
    },
    airOpen: isOnCanvas(),
  };
}

/** "a && !b || c": a name that the context doesn't know counts as false. */
export function evaluateWhen(clause: string | undefined, context: KeybindingContext): boolean {
  if (clause === undefined) return true;
  const holds = (term: string): boolean => {
    const isNegated = term.startsWith('!');
    const name = isNegated ? term.slice(1) : term;
    const value = Object.hasOwn(context, name) && context[name as keyof KeybindingContext];
    return isNegated ? !value : value;
  };
  return clause.split('||').some((group) => group.split('&&').every((term) => holds(term.trim())));
}
