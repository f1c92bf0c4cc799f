import { escapeHidden } from '@velto/ui';

/**
 * For a sentence of ours that may name what a model or another program named: a direction mark would turn it around.
 * Numbers are written with blanks that don't break, and stay as they are.
 */
export const reveal = (sentence: string): string => sentence.replaceAll(/[^\u00A0\u202F]+/g, escapeHidden);
