import { memo, useContext, useMemo, type ComponentProps } from 'react';
import { defaultRemarkPlugins, Streamdown } from 'streamdown/core';
import { cn } from '../cn.ts';
import { DrawGuard, PlainText } from '../foreign/DrawGuard.tsx';
import { BlockCode } from './blocks/BlockCode.tsx';
import { CollapsibleSections } from './collapsible.tsx';
import { normaliseInlineMath } from './math/inline-math.ts';
import { InlineCode } from './code/InlineCode.tsx';
import { Link } from './Link.tsx';
import {
  MarkdownActionsContext,
  MarkdownImageContext,
  TypesetsFormulasContext,
  type MarkdownActions,
} from './MarkdownContext.tsx';
import { nothingUnseen } from './nothing-unseen.ts';
import { withinBudget } from './parse-budget.ts';
import { hasTooManyFormulas, isCheapToRepair, isTooHardToParse } from './parse-cost.ts';
import { PiecewiseBlock } from './PiecewiseBlock.tsx';
import { REHYPE_PLUGINS } from './rehype-plugins.ts';
import { useMathPlugin } from './math/use-math.ts';
import { usePacedText } from './use-paced-text.ts';

export type RenderMode = 'minimal' | 'full';

export interface MarkdownProps extends MarkdownActions {
  children: string;
  mode?: RenderMode;
  isStreaming?: boolean;
  /** Each heading opens and closes its section. */
  collapsible?: boolean;
  /** Somebody says yes to this text, so none of it may stay undrawn. */
  isToBeApproved?: boolean;
  className?: string;
}

function Table({ children }: ComponentProps<'table'>) {
  return (
    <div className="markdown-table">
      <table>{children}</table>
    </div>
  );
}

function Picture(props: ComponentProps<'img'>) {
  const { Image } = useContext(MarkdownImageContext);
  return <Image {...props} />;
}

/** Plain elements: their look comes from the style sheet, not from the classes that the library gives its own. */
const plain = <Tag extends string>(tag: Tag) => tag as never;
const COMPONENTS = {
  a: Link,
  code: BlockCode,
  img: Picture,
  inlineCode: InlineCode,
  table: Table,
  ...Object.fromEntries(
    [
      'h1',
      'h2',
      'h3',
      'h4',
      'h5',
      'h6',
      'p',
      'ul',
      'ol',
      'li',
      'blockquote',
      'hr',
      'strong',
      'thead',
      'tbody',
      'tr',
      'th',
      'td',
      'sup',
      'sub',
    ].map((tag) => [tag, plain(tag)]),
  ),
};

const REMARK_PLUGINS = [...Object.values(defaultRemarkPlugins), withinBudget];
const REMARK_PLUGINS_TO_APPROVE = [...REMARK_PLUGINS, nothingUnseen];

function Formatted(props: MarkdownProps) {
  const { children, isStreaming = false, className, onUrlClick, onFileClick, wrapBlock, diagramWithoutExpand } = props;
  const text = useMemo(() => normaliseInlineMath(children), [children]);
  const math = useMathPlugin(text);
  const typesets = useContext(TypesetsFormulasContext);
  const plugins = useMemo(() => (math && typesets ? { math } : undefined), [math, typesets]);
  const actions = useMemo(
    () => ({ onUrlClick, onFileClick, wrapBlock, diagramWithoutExpand }),
    [onUrlClick, onFileClick, wrapBlock, diagramWithoutExpand],
  );
  return (
    <MarkdownActionsContext value={actions}>
      {/* Always the streaming mode: changing it when the text is complete would draw everything anew. */}
      <Streamdown
        mode="streaming"
        className={cn('markdown', className)}
        components={COMPONENTS}
        BlockComponent={props.isToBeApproved ? undefined : PiecewiseBlock}
        plugins={plugins}
        remarkPlugins={props.isToBeApproved ? REMARK_PLUGINS_TO_APPROVE : REMARK_PLUGINS}
        rehypePlugins={REHYPE_PLUGINS}
        parseIncompleteMarkdown={isStreaming && isCheapToRepair(text)}
        isAnimating={isStreaming}
        controls={false}
        linkSafety={{ enabled: false }}
      >
        {text}
      </Streamdown>
    </MarkdownActionsContext>
  );
}

const MemoizedFormatted = memo(Formatted);

function Checked({ text, ...props }: MarkdownProps & { text: string }) {
  const isTooHard = useMemo(() => isTooHardToParse(text), [text]);
  const typesets = useMemo(() => !isTooHard && !hasTooManyFormulas(text), [text, isTooHard]);
  if (isTooHard) return <PlainText text={text} className={cn('markdown', props.className)} />;
  const draw = (part: string) => <MemoizedFormatted {...props}>{part}</MemoizedFormatted>;
  return (
    <TypesetsFormulasContext value={typesets}>
      {props.collapsible ? <CollapsibleSections text={text} draw={draw} /> : draw(text)}
    </TypesetsFormulasContext>
  );
}

export function Markdown(props: MarkdownProps) {
  const { className, isStreaming } = props;
  const text = usePacedText(props.children, isStreaming);
  return (
    <DrawGuard text={text} className={cn('markdown', className)} resetKey={isStreaming || text}>
      <Checked {...props} text={text} />
    </DrawGuard>
  );
}

export const MemoizedMarkdown = memo(Markdown);
