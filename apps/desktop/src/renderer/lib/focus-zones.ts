const focusIn = (zone: string, selector: string): void =>
  document.querySelector<HTMLElement>(`[data-focus-zone="${zone}"] ${selector}`)?.focus();

/** The row of the open session, or the first one when the list doesn't show it. */
export const focusSessionList = (): void => focusIn('navigator', '[data-session-id][tabindex="0"]');
export const focusSidebar = (): void => focusIn('sidebar', 'button');
