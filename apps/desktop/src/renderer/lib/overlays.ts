const OPEN_OVERLAYS = [
  '[role="dialog"]',
  '[role="alertdialog"]',
  '[role="menu"]',
  '[role="listbox"][data-overlay]',
  '[data-slot="dialog-content"]',
  '[data-slot="drawer-content"]',
  '[data-overlay-open="true"]',
].join(',');

/** Whether something floats above the window's content and so takes Escape first. */
export const hasOpenOverlay = (): boolean => document.querySelector(OPEN_OVERLAYS) !== null;
