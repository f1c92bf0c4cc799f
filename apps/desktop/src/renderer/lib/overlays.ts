const OPEN_OVERLAYS = [
  // Toasts have this role too, and take no key from the window.
  '[role="dialog"]:not([data-slot="toast"])',
  '[role="alertdialog"]',
  '[role="menu"]',
  '[role="listbox"][data-overlay]',
  '[data-slot="dialog-content"]',
  '[data-slot="drawer-content"]',
  // A select's list stays in the page after it has closed.
  '[data-slot="select-content"][data-open]',
  '[data-overlay-open="true"]',
].join(',');

/** Whether something floats above the window's content and so takes Escape first. */
export const hasOpenOverlay = (): boolean => document.querySelector(OPEN_OVERLAYS) !== null;
