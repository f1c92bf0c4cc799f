/** The text styles that every row and control shares. */
export const settingsUI = {
  label: 'font-medium wrap-anywhere',
  description: 'text-muted text-sm text-pretty wrap-anywhere',
  descriptionSmall: 'text-faint text-sm text-wrap',
  error: 'text-destructive-ink text-sm',
} as const;

export const CARD_INSETS = 'px-4 py-3.5';
export const CARD_SURFACE = 'border-line-strong bg-paper overflow-clip rounded-xl border';
