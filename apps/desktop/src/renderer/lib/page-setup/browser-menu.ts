const EDITABLE = 'input, textarea, [contenteditable="true"]';

/** Pages of an application have no "Back" or "Save as"; the browser's own menu is for text alone. */
export function limitBrowserMenu(): void {
  document.addEventListener('contextmenu', (event) => {
    const isInField = event.target instanceof Element && event.target.closest(EDITABLE) !== null;
    if (!isInField && document.getSelection()?.isCollapsed !== false) event.preventDefault();
  });
}
