import { layers } from '@velto/ui/layers';

const POPUPS = [
  '[role="dialog"]',
  '[role="alertdialog"]',
  '[role="menu"]',
  '[role="listbox"][data-overlay]',
  '[data-slot="dialog-content"]',
  '[data-slot="drawer-content"]',
  '[data-slot="dropdown-menu-content"]',
  '[data-slot="context-menu-content"]',
  '[data-slot="popover-content"]',
  // A select's list stays in the page after it has closed.
  '[data-slot="select-content"][data-open]',
  '[data-inline-menu]',
  '[data-overlay-open="true"]',
];
/** Toasts and layers may have the role of a dialog too. */
const NO_POPUP = '[data-slot="toast"], [data-closed], [data-layer], [data-ca-island-dialog]';
const MODAL =
  ':is([data-slot="dialog-content"], [data-slot="drawer-content"], [data-slot$="menu-content"]):not([data-closed])';
const OPEN_ISLAND = '[data-ca-island-dialog="true"][data-state="open"]';

/** Whether a dialog, menu or list of the kit is open, which Escape closes. */
const hasOpenPopup = (): boolean =>
  [...document.querySelectorAll(POPUPS.join(','))].some((element) => !element.matches(NO_POPUP));

/** The dialog or menu on top, if any. Nothing but what it holds is in the user's reach. */
export const findOpenModal = (): Element | undefined => [...document.querySelectorAll(MODAL)].at(-1);

/** An element that has no box of its own counts as invisible to the browser. */
const isShown = (element: Element): boolean =>
  getComputedStyle(element).display === 'contents' && element.parentElement
    ? isShown(element.parentElement)
    : element.checkVisibility({ visibilityProperty: true });

/** Whether it can be seen, and no dialog or menu lies over it. */
export const isInReach = (element: Element | null): boolean =>
  element !== null && !element.closest('[inert]') && isShown(element) && (findOpenModal()?.contains(element) ?? true);

/** Whether something floats above the window's content and so takes Escape first. */
export const hasOpenOverlay = (): boolean =>
  layers.hasOpenLayers() || hasOpenPopup() || document.querySelector(OPEN_ISLAND) !== null;

/** Closes what lies on top, and tells whether there was anything. */
export function closeTopOverlay(): boolean {
  if (!hasOpenPopup()) return layers.closeTop();
  const escape = new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true });
  (document.activeElement ?? document.body).dispatchEvent(escape);
  return true;
}
