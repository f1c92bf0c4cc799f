/** Plain text of whatever a draft or the composer holds. An object is never turned into a text of its own. */
export function coerceInputText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === null || value === undefined) return '';
  if (typeof value === 'number' || typeof value === 'boolean' || typeof value === 'bigint') return String(value);
  if (value instanceof String) return value.valueOf();
  if (typeof value !== 'object' || !('text' in value)) return '';
  return typeof value.text === 'string' ? value.text : '';
}

/** Puts text back into the input below what stands there. */
export function appendRestoredInput(existing: unknown, restored: unknown): string {
  return [coerceInputText(existing), coerceInputText(restored)].filter(Boolean).join('\n\n');
}
