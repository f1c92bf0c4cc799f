/*
 * Reports fixed numbers and texts given to zIndex in an object, on a style member or as a default,
 * which styleValues doesn't visit.
 */
import { isName, type Node, problem, styleValues, textOf } from './syntax.ts';

const KEYWORDS = ['auto', 'inherit', 'initial', 'unset', 'revert', 'revert-layer'];
const MESSAGE =
  'Avoid hardcoded zIndex values. Use z-index tokens (for example var(--z-floating-menu, 400)), ' +
  'the z-* utility classes or a named constant.';

function isHardcoded(node: Node): boolean {
  const text = textOf(node)?.trim().toLowerCase();
  // A name, a sum or -1 is no Literal, so of the values without text only a bare number such as 9
  // is reported.
  if (text === undefined) return node.type === 'Literal' && typeof node.value === 'number';
  return !text.includes('var(--z-') && !KEYWORDS.includes(text);
}

export const noHardcodedZIndex = problem('Stacking order comes from the style sheet', (report) => {
  const inspect = (value: Node) => {
    if (isHardcoded(value)) report(value, MESSAGE);
  };
  return {
    ...styleValues('zIndex', inspect),
    AssignmentPattern({ left, right }) {
      if (isName(left, 'zIndex')) inspect(right!);
    },
  };
});
