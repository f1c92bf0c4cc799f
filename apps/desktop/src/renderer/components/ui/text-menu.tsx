/*
 * Shows a small menu on a right click, with the clipboard commands that fit the place. A click
 * reaches `openTextMenu`, `menuFor` picks the commands, and the result goes into an atom of the
 * default store, from which `TextMenu` draws it. A chosen command is run through the desktop API.
 * Null in the atom means that no menu is open.
 */
import { cn, MENU_SURFACE, menuItemClass } from '@velto/ui';
import { atom, getDefaultStore, useAtom } from 'jotai';
import { ClipboardPaste, Copy, Scissors, TextSelect } from 'lucide-react';
import { useEffect } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';

/**
 * The two flags say what a command requires; `menuFor` reads them.
 */
const COMMANDS = [
  { label: 'menu.cut', Icon: Scissors, method: 'menuCut', needsField: true, needsSelection: true },
  { label: 'menu.copy', Icon: Copy, method: 'menuCopy', needsField: false, needsSelection: true },
  { label: 'menu.paste', Icon: ClipboardPaste, method: 'menuPaste', needsField: true, needsSelection: false },
  { label: 'menu.selectAll', Icon: TextSelect, method: 'menuSelectAll', needsField: true, needsSelection: false },
] as const;

interface OpenMenu {
  x: number;
  y: number;
  /** A dialog would close at a click on something outside of it. */
  parent: Element;
  commands: (typeof COMMANDS)[number][];
}

/**
 * Selected plain text offers copy, a field without a selection offers paste and select all, and a
 * terminal with a selection offers copy and paste. Null if nothing fits, so an empty menu is not
 * drawn.
 */
function menuFor({ target, clientX: x, clientY: y }: MouseEvent): OpenMenu | null {
  if (!(target instanceof Element)) return null;
  const isInTerminal = target.closest('[data-terminal]') !== null;
  const isInField = !isInTerminal && target.closest(':read-write') !== null;
  const hasSelection = Boolean(document.getSelection()?.toString());
  const commands = COMMANDS.filter(
    ({ method, needsField, needsSelection }) =>
      (isInField || !needsField || (isInTerminal && method === 'menuPaste')) && (hasSelection || !needsSelection),
  );
  return commands.length > 0 ? { x, y, commands, parent: target.closest('[role="dialog"]') ?? document.body } : null;
}

function showAt(element: HTMLElement | null, { x, y }: OpenMenu): void {
  if (!element) return;
  // Has to come before measuring, because a hidden popover has no size. At x 1150 a menu 160 wide
  // in a window of 1200 moves left to 1040; one that would pass the lower edge opens upwards from
  // the pointer.
  element.showPopover();
  const { width, height } = element.getBoundingClientRect();
  element.style.left = `${Math.min(x, window.innerWidth - width)}px`;
  element.style.top = `${y + height > window.innerHeight ? y - height : y}px`;
}

const menuAtom = atom<OpenMenu | null>(null);

/** Whoever stops a right click on its way to the window calls this in its place. */
export function openTextMenu(event: MouseEvent): void {
  // An event that was already handled is left alone, which also makes a second call with the same
  // event harmless.
  if (event.defaultPrevented) return;
  event.preventDefault();
  getDefaultStore().set(menuAtom, menuFor(event));
}

function useOpenMenu() {
  // Names the default store, so it reads what `openTextMenu` writes even inside a jotai provider.
  const [menu, setMenu] = useAtom(menuAtom, { store: getDefaultStore() });
  useEffect(() => {
    window.addEventListener('contextmenu', openTextMenu);
    return () => window.removeEventListener('contextmenu', openTextMenu);
  }, []);
  useEffect(() => {
    if (!menu) return undefined;
    const listening = new AbortController();
    const close = (event: Event) => {
      // A press inside the menu must not close it, or the item would be gone before its click
      // arrives.
      if (event.target instanceof Element && event.target.closest('[data-text-menu]')) return;
      // Keeps Escape from also closing a dialog beneath the menu.
      if (event instanceof KeyboardEvent && event.key === 'Escape') event.stopPropagation();
      setMenu(null);
    };
    // Capturing at the window sees these events even if a component stops them further down. One
    // abort removes all five listeners.
    for (const name of ['pointerdown', 'keydown', 'wheel', 'blur', 'resize']) {
      window.addEventListener(name, close, { capture: true, signal: listening.signal });
    }
    return () => listening.abort();
  }, [menu, setMenu]);
  return { menu, close: () => setMenu(null) };
}

/** The right-click menu of texts and fields. It never takes the focus: its commands act on what has it. */
export function TextMenu() {
  const { t } = useTranslation();
  // Preventing the default of mouse down is what leaves focus and selection in place, and
  // `popover="manual"` leaves closing to the listeners above.
  const { menu, close } = useOpenMenu();
  if (!menu) return null;
  return createPortal(
    <div
      ref={(element) => showAt(element, menu)}
      role="menu"
      popover="manual"
      data-text-menu
      className={cn(MENU_SURFACE, 'text-foreground min-w-40')}
      onMouseDown={(event) => event.preventDefault()}
    >
      {menu.commands.map(({ label, Icon, method }) => (
        <div
          key={label}
          role="menuitem"
          className={cn(menuItemClass(), 'hover:bg-fill-2')}
          onClick={() => {
            close();
            desktopApi()[method]().catch(reportError);
          }}
        >
          <Icon />
          {t(label)}
        </div>
      ))}
    </div>,
    menu.parent,
  );
}
