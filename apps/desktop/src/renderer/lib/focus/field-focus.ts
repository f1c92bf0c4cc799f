interface FocusChange {
  target: EventTarget;
}

/** Whether a field that loses the focus is left. Another program only borrows it, and the user then goes on writing. */
export const isLeft = ({ target }: FocusChange): boolean => target !== document.activeElement;

/**
 * For the `ref` of a field that opens with its text selected. On every focus instead, that would be what was written
 * before a look at another program, and the next letter would take its place.
 */
export const selectText = (field: HTMLInputElement | null): void => field?.select();
