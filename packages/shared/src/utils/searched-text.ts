/** Of a name and of what is searched in it: a Mac may write a name's "ü" as two characters, a keyboard gives one. */
export const toSearched = (text = ''): string => text.normalize().toLowerCase();
