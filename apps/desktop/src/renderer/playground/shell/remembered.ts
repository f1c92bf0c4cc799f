const KEYS = {
  selection: 'playground-selected-component',
  variantsOpen: 'playground-variants-sidebar-open',
  previewSize: 'playground-preview-size',
};

export function recall(what: keyof typeof KEYS): string | null {
  try {
    return localStorage.getItem(KEYS[what]);
  } catch {
    return null;
  }
}

export function remember(what: keyof typeof KEYS, text: string | null): void {
  try {
    if (text === null) localStorage.removeItem(KEYS[what]);
    else localStorage.setItem(KEYS[what], text);
  } catch {
    // Without a store the choice holds until the page is loaded again.
  }
}
