/** What Windows calls plain text in each language. Excel still writes its tables like this. */
const OLD_ENCODINGS: Partial<Record<string, string>> = {
  hu: 'windows-1250',
  pl: 'windows-1250',
  uk: 'windows-1251',
  ja: 'shift_jis',
  'zh-Hans': 'gb18030',
};
const SAMPLE = 1_000_000;
const BROKEN = '\uFFFD';

export function encodingOf(bytes: Uint8Array, language: string): string {
  const mark = (bytes[0] ?? 0) * 256 + (bytes[1] ?? 0);
  if (mark === 0xfffe) return 'utf-16le';
  if (mark === 0xfeff) return 'utf-16be';
  const sample = new TextDecoder().decode(bytes.subarray(0, SAMPLE));
  const broken = sample.split(BROKEN).length - 1;
  // A stray byte in a log doesn't make the rest another encoding.
  const sound = broken > 0 ? sample.replaceAll(/[\0-\u007F\uFFFD]+/g, '').length : 0;
  return broken > sound ? (OLD_ENCODINGS[language] ?? 'windows-1252') : 'utf-8';
}

/** The letters of a text file, whoever wrote it. `language` is the reader's. */
export const decodeText = (bytes: Uint8Array, language: string): string =>
  new TextDecoder(encodingOf(bytes, language)).decode(bytes);
