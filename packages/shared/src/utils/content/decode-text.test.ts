/*
 * Checks that decodeText gives the right letters for files in several encodings and languages of
 * the reader.
 */
import { expect, it } from 'vitest';
import { decodeText } from './decode-text.ts';

const bytes = (text: string, encoding: BufferEncoding = 'utf8') => Buffer.from(text, encoding);

// Each row holds a name, the expected text, the bytes and the language. In the row with a stray
// byte, one broken character stands against two sound ones, ö and ß, so UTF-8 is kept.
it.each([
  ['in UTF-8', 'Größe, 大小', bytes('Größe, 大小'), 'de'],
  ['with a stray byte', 'Größe \uFFFD', Buffer.concat([bytes('Größe '), bytes('ß', 'latin1')]), 'de'],
  ['of a German Excel', 'Größe;5 €', Buffer.concat([bytes('Größe;5 ', 'latin1'), Buffer.of(0x80)]), 'de'],
  ['of a Ukrainian Excel', 'Сума', Buffer.of(0xd1, 0xf3, 0xec, 0xe0), 'uk'],
  ['of a Japanese Excel', '日本', Buffer.of(0x93, 0xfa, 0x96, 0x7b), 'ja'],
  [
    'that names its encoding',
    '<meta charset="koi8-r">Да',
    Buffer.concat([bytes('<meta charset="koi8-r">'), Buffer.of(0xe4, 0xc1)]),
    'en',
  ],
  ['that names a wrong one', 'coding: utf-8 Größe', bytes('coding: utf-8 Größe', 'latin1'), 'de'],
  ['that Windows calls Unicode', 'Größe', bytes('\uFEFFGröße', 'utf16le'), 'en'],
])('reads a text %s', (_, text, file, language) => expect(decodeText(file, language)).toBe(text));
