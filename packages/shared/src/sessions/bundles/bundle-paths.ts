import type { StoredMessage } from '../types.ts';

/**
 * Messages of a bundle name files by their absolute paths on the exporting machine. Puts the new session folder in
 * place of everything up to ".../sessions/<old id>".
 */
export function relocateSessionPaths(
  messages: readonly StoredMessage[],
  oldId: string,
  newFolder: string,
): StoredMessage[] {
  const id = oldId.replace(/[^\w]/g, '\\$&');
  const end = String.raw`[\\/]sessions[\\/]${id}(?![\w-])`;
  const wholePath = new RegExp(String.raw`^(?:[A-Za-z]:)?[\\/][^\n]*?${end}`);
  // Within a sentence a path can't have blanks, or nobody could tell where it begins.
  const insideText = new RegExp(String.raw`(?<![\w\\/.~-])(?:[A-Za-z]:)?[\\/][^\s"'<>|*?]*?${end}`, 'g');
  const relocateInside = (text: string) => text.replace(insideText, () => newFolder);
  const relocate = (text: string): string => {
    // Spares pictures and long outputs the search.
    if (!text.includes(oldId)) return text;
    const prefix = wholePath.exec(text)?.[0];
    // A text may also just begin with a slash, as a command with a path after it does.
    if (!prefix || /\s["'`(]?(?:[A-Za-z]:)?[\\/]/.test(prefix)) return relocateInside(text);
    const rest = relocateInside(text.slice(prefix.length));
    return newFolder + (prefix.includes('\\') && newFolder.startsWith('/') ? rest.replaceAll('\\', '/') : rest);
  };
  return messages.map((message) => mapTexts(message, relocate) as StoredMessage);
}

/** A copy with every text changed, however deep it lies. */
export function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value);
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, mapTexts(item, change)]));
}
