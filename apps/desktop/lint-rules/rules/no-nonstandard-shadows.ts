/*
 * Reads the permitted shadow classes from index.css once, on loading, then checks string and
 * template literals against them and reports boxShadow values other than none or an empty text.
 */
import { readFileSync } from 'node:fs';
import { type Node, problem, styleValues, textOf } from './syntax.ts';

const styleSheet = readFileSync(new URL('../../src/renderer/styles/index.css', import.meta.url), 'utf8');
/** A class that the style sheet doesn't define draws nothing, and nobody is told. */
const defined = styleSheet.match(/(?<=^\s*(--|@utility ))shadow-[\w-]+(?=:| \{)/gm) ?? [];
const ALLOWED = ['shadow-none', ...defined].toSorted();
const INLINE = 'Avoid inline boxShadow usage. Use approved shadow utility classes (for example shadow-sm).';

export const noNonstandardShadows = problem('Shadows come from the style sheet', (report) => {
  const inspectClasses = (node: Node) => {
    // The lookbehind skips drop-shadow-md and --shadow-color, while hover:shadow-sm yields
    // shadow-sm. A template with substitutions has no text here, so it passes.
    for (const name of textOf(node)?.match(/(?<!-)shadow-[^\s'"`]+/g) ?? []) {
      if (ALLOWED.includes(name)) continue;
      report(node, `Disallowed shadow class "${name}". Use approved shadow classes only: ${ALLOWED.join(', ')}.`);
    }
  };
  return {
    Literal: inspectClasses,
    TemplateLiteral: inspectClasses,
    ...styleValues('boxShadow', (value) => {
      const text = textOf(value)?.trim().toLowerCase();
      if (text !== 'none' && text !== '') report(value, INLINE);
    }),
  };
});
