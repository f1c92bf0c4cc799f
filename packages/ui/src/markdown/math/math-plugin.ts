import { math as library } from '@streamdown/math';
import type { Element, ElementContent, Root } from 'hast';
import 'katex/dist/katex.min.css';
import type { PluginTuple, Transformer } from 'unified';

/** Only by a command or as a comment can a formula hold words that it doesn't draw. */
const isPlainFormula = ({ properties, children }: Element): boolean =>
  String(properties.className) === 'language-math' &&
  children.every((child) => child.type === 'text' && !/[\\%]/.test(child.value));

const sourceOf = ({ children }: Element): Element => ({
  type: 'element',
  tagName: 'span',
  properties: { className: ['math-source'], ariaHidden: 'true', dataSearchExclude: 'true' },
  children: structuredClone(children),
});

function addSources(parent: Root | Element): void {
  const children = parent.children as ElementContent[];
  parent.children = children.flatMap((child) => {
    if (child.type !== 'element' || child.tagName === 'pre') return child;
    if (isPlainFormula(child)) return [child, sourceOf(child)];
    addSources(child);
    return child;
  });
}

const [drawFormulas, options] = library.rehypePlugin as PluginTuple<[unknown], Root>;

/**
 * The style sheet keeps formulas from being selected, since what they hide would be copied along. For plain ones their
 * source is.
 */
function drawWithSources(this: ThisParameterType<typeof drawFormulas>): Transformer<Root> {
  const draw = drawFormulas.call(this, options) as Transformer<Root>;
  return (root, ...rest) => {
    addSources(root);
    return draw(root, ...rest);
  };
}

export const math: typeof library = { ...library, rehypePlugin: drawWithSources };
