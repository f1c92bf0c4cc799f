/** A name out of a file that people and agents write: `"name": 2048` is a number there, and a forgotten one nothing. */
export function readName(stored: unknown, fallback: string): string {
  return (typeof stored === 'string' || typeof stored === 'number' ? String(stored) : '') || fallback;
}
