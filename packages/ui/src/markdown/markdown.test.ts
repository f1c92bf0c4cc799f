import { describe, expect, it } from 'vitest';
import { normaliseInlineMath } from './inline-math.ts';
import { looksLikeFilePath, toFilePath } from './links.ts';

describe('formulas between single dollar signs', () => {
  it.each([
    ['so $e^{i\\pi} = -1$ holds', 'so $$e^{i\\pi} = -1$$ holds'],
    ['for each word $w$, once', 'for each word $$w$$, once'],
    ['costs $5 and $10', 'costs $5 and $10'],
    ['$HOME and $PATH', '$HOME and $PATH'],
    ['from $5_000 to $6_000', 'from $5_000 to $6_000'],
    ['run `echo $a_b$` now', 'run `echo $a_b$` now'],
    ['```sh\n$x=1$\n```', '```sh\n$x=1$\n```'],
    ['$$x^2$$', '$$x^2$$'],
  ])('%j', (text, expected) => expect(normaliseInlineMath(text)).toBe(expected));
});

describe('names of files in a text', () => {
  it.each([
    ['src/app.ts', true],
    ['/home/ada/notes.md:12', true],
    ['C:\\work\\a.ts', true],
    ['npm run test', false],
    ['and/or', false],
    ['app.ts', false],
  ])('%j: %s', (text, expected) => expect(looksLikeFilePath(text)).toBe(expected));

  it('leaves out what the file system does not know', () => {
    expect(toFilePath('file:///home/ada/my%20notes.md:12:3')).toBe('/home/ada/my notes.md');
  });
});
