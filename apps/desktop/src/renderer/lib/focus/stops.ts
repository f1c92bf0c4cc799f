const STOPS =
  'a[href], button:enabled, summary, input:enabled, textarea:enabled, iframe, [contenteditable="true"], [tabindex="0"]';

/** Where Tab stops, in the order of the page. */
export const stopsIn = (root: Element): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(STOPS)].filter(
    (stop) => stop.tabIndex >= 0 && !stop.closest('[inert]') && stop.checkVisibility({ visibilityProperty: true }),
  );
