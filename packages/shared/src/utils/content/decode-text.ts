import { attempt } from '@velto/core/attempt';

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

/** What a page or a source file says of itself. Of one that isn't in UTF-8, that name means nothing. */
function declaredIn(start: string): string | undefined {
  const label = /(?:charset|coding)\s*[=:]\s*["']?([\w:.-]+)/i.exec(start)?.[1];
  const encoding = label && attempt(() => new TextDecoder(label).encoding);
  return encoding === 'utf-8' ? undefined : encoding;
}

export function encodingOf(bytes: Uint8Array, language: string): string {
  const mark = (bytes[0] ?? 0) * 256 + (bytes[1] ?? 0);
  if (mark === 0xfffe) return 'utf-16le';
  if (mark === 0xfeff) return 'utf-16be';
  const sample = new TextDecoder().decode(bytes.subarray(0, SAMPLE));
  const broken = sample.split(BROKEN).length - 1;
  // A stray byte in a log doesn't make the rest another encoding.
  const sound = broken > 0 ? sample.replaceAll(/[\0-\u007F\uFFFD]+/g, '').length : 0;
  if (broken <= sound) return 'utf-8';
  return declaredIn(sample.slice(0, 1024)) ?? OLD_ENCODINGS[language] ?? 'windows-1252';
}

/** The letters of a text file, whoever wrote it. `language` is the reader's. */
export const decodeText = (bytes: Uint8Array, language: string): string =>
  new TextDecoder(encodingOf(bytes, language)).decode(bytes);
