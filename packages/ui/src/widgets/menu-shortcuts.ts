import type { KeyboardEvent } from 'react';

/** Runs the item of an open menu that names the pressed key. */
export function pressItemShortcut(event: KeyboardEvent<HTMLElement>): void {
  if (event.metaKey || event.ctrlKey || event.altKey) return;
  const items = event.currentTarget.querySelectorAll<HTMLElement>('[aria-keyshortcuts]:not([data-disabled])');
  const key = event.key.toLowerCase();
  const item = [...items].find((candidate) => candidate.getAttribute('aria-keyshortcuts')?.toLowerCase() === key);
  // Keys of a submenu pass through its parent, too.
  if (!item || !event.currentTarget.contains(event.target as Node)) return;
  event.preventDefault();
  item.click();
}
