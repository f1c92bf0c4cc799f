let field: Element | undefined;
document.addEventListener('compositionstart', ({ target }) => (field = target as Element), true);
document.addEventListener('compositionend', () => (field = undefined), true);

/** Whether an input method is in the middle of a word, which would be broken off if its text were replaced. */
export const isComposing = (): boolean => field?.isConnected === true;
