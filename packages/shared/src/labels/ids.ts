import { toPlainLetters } from '../utils/plain-letters.ts';

const MAX_SLUG_LENGTH = 30;

/** The id made from a name; empty for a name without Latin letters and digits. */
export function generateLabelSlug(name: string): string {
  return toPlainLetters(name)
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH);
}

export function isValidLabelIdFormat(id: string): boolean {
  return /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(id);
}
