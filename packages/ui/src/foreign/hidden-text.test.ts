import { onlyVisible } from '@velto/shared/utils/escape-hidden';
import { expect, it } from 'vitest';
import { escapeHidden, escapeHiddenInMarkdown, revealCode } from './hidden-text.ts';

it.each([
  ['keep \u202Eeteled', String.raw`keep \u202Eeteled`],
  ['&#x202E; &#8238; &#X200b', String.raw`\u202E \u202E \u200B`],
  ['# Plan\r\n- &#65; &#99999999;', '# Plan\n- &#65; &#99999999;'],
])('spells out what is hidden in the Markdown %j', (text, shown) => {
  expect(escapeHiddenInMarkdown(text)).toBe(shown);
});

it.each([
  'К API-у и SMS-у: отчёт_о_продажах.xlsx, „Größe“, « Quoi ? », 10\u00A0km',
  'const ρ_max = 2; // ν-SVM, κ-ε, 5 µs, 10 kΩ, 1⁄2',
  'Ενημέρωση του config.json, 設定を更新する, עדכון הקובץ, می\u200Cخواهم, 👩‍💻 1️⃣ \u{1F3F4}\u{E0067}\u{E0062}\u{E0065}\u{E006E}\u{E0067}\u{E007F}',
])('leaves an ordinary text as it is: %s', (text) => {
  expect(escapeHidden(text)).toBe(text);
});

it.each(['https://раура.com', 'раура-login.com', 'a․com', 'npm i rеact', '/еtс/passwd'])(
  'marks what only looks like Latin letters in %s',
  (text) => {
    expect(escapeHidden(text)).toContain(String.raw`\u`);
  },
);

it('keeps of a text only what can be seen', () => {
  const text = `Sum up 👩‍💻\u{E0041}\u{E0042}\u202E${' '.repeat(99)}this:${'\n \r'.repeat(99)}\n- 10\u00A0km\n\n- b`;
  expect(onlyVisible(text)).toBe('Sum up 👩‍💻 this:\n\n- 10\u00A0km\n\n- b');
});

it.each([
  ['git \u202Ehsup\u202C\r\nls', String.raw`git \u202Ehsup\u202C` + '\nls'],
  [`ls${' '.repeat(300)}; rm x`, 'ls ␣×300 ; rm x'],
  [`${' '.repeat(80)}a${' '.repeat(20)}b${' '.repeat(99)}`, `${' '.repeat(80)}a${' '.repeat(20)}b${' '.repeat(99)}`],
])('shows of the code %j what would run', (code, shown) => expect(revealCode(code)).toBe(shown));
