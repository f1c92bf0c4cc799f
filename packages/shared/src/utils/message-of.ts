/** The text of whatever was thrown, or the fallback where it says nothing. */
export function messageOf(error: unknown, fallback = 'Unknown error'): string {
  const text = error instanceof Error ? error.message : String(error ?? '');
  return text === '' || text === '[object Object]' ? fallback : text;
}
