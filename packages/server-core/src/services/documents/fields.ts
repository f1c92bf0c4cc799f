/**
 * What a field's code says and its result doesn't: where a link leads, and formulas, which have none. Programs write the
 * reading above a Japanese or Chinese word as one.
 */
export function textOfField(code: string): string {
  const address = /HYPERLINK\s+"([^"]+)"/.exec(code)?.[1];
  if (address) return ` (${address})`;
  const formula = /^\s*EQ\s(.+)/s
    .exec(code)?.[1]
    ?.replaceAll(/\\\*\s*(?:"[^"]*"|\S+)/g, '')
    .trim();
  if (!formula) return '';
  const [, reading, word] = /^\\o\s*\\a\w\s*\(\\s\\up\s*\d+\((.*?)\)[,;](.*)\)$/s.exec(formula) ?? [];
  if (reading) return `${word}(${reading})`;
  const fractions = formula.replaceAll(/\\f\s*\(([^(),;]*)[,;]([^(),;]*)\)/g, '$1/$2');
  return fractions.replaceAll(/\\[a-z]+\s?\d*|[(),;]/gi, ' ').replaceAll(/\s+/g, ' ');
}
