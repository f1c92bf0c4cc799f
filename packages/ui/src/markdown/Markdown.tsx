/*
 * Draws Markdown text as React elements, chapter by chapter. The text is first normalised and
 * paced, then checked: what is too hard to parse is shown as plain source, and the rest is cut
 * into chapters that each go through Streamdown with the plugins and components set up here. Later
 * chapters wait behind the first one, and only the last counts as streaming. The callbacks of the
 * surface travel through a context, because the component table is one constant shared by all
 * texts. A text that is to be approved keeps its own words, has its own plugin list and is never
 * split over several chapters.
 */
import { breakEndlessWords } from '@velto/shared/utils/endless-words';
import type { Parents, Root } from 'mdast';
import { memo, useContext, useMemo, useState, type ComponentProps } from 'react';
import { defaultRemarkPlugins, Streamdown, type StreamdownProps } from 'streamdown/core';
import { cn } from '../cn.ts';
import { DrawGuard, PlainText } from '../foreign/DrawGuard.tsx';
import { ForeignText } from '../foreign/ForeignText.tsx';
import { InTurn } from '../foreign/InTurn.tsx';
import { hasEndlessWord } from '../foreign/slow-scripts.ts';
import { BlockCode } from './blocks/BlockCode.tsx';
import { cutIntoChapters, sizeOfFirstChapter } from './chapters.ts';
import { CollapsibleSections } from './collapsible.tsx';
import { normaliseInlineMath } from './math/inline-math.ts';
import { InlineCode } from './code/InlineCode.tsx';
import { Link } from './Link.tsx';
import {
  MarkdownActionsContext,
  MarkdownImageContext,
  useMarkdownActions,
  type MarkdownActions,
} from './MarkdownContext.tsx';
import { hasEmptyStretch, nothingUnseen } from './nothing-unseen.ts';
import { withinBudget } from './parse-budget.ts';
import { countLines, isCheapToRepair, isTooHardToParse } from './parse-cost.ts';
import { Picture } from './Picture.tsx';
import { PiecewiseBlock } from './PiecewiseBlock.tsx';
import { REHYPE_PLUGINS } from './rehype-plugins.ts';
import { useMathPlugin } from './math/use-math.ts';
import { usePacedText } from './use-paced-text.ts';
import { readWithoutBlanks } from './without-blanks.ts';
import { readWrittenPaths } from './written-paths.ts';

/**
 * Anchored at both ends and tested against a whole html node: `<br>`, `<br/>` and `<BR />` match,
 * `<br class="x">` does not.
 */
const LINE_BREAK = /^<br\s*\/?>$/i;

/**
 * Walks the tree depth first and swaps nodes in place. One node replaces one node, so the indexes
 * of the running loop stay valid.
 */
function breakLines(parent: Parents): void {
  for (const [index, child] of parent.children.entries()) {
    if (child.type === 'html' && LINE_BREAK.test(child.value)) parent.children[index] = { type: 'break' };
    else if ('children' in child) breakLines(child);
  }
}

/** A plugin for the one tag that a table cannot do without. All others are shown as they are written. */
const readLineBreaks = () => (root: Root) => breakLines(root);

export type RenderMode = 'minimal' | 'full';

export interface MarkdownProps extends MarkdownActions {
  children: string;
  mode?: RenderMode;
  isStreaming?: boolean;
  /** Each heading opens and closes its section. */
  collapsible?: boolean;
  className?: string;
}

function Table({ children, dir }: ComponentProps<'table'>) {
  // One that is to be approved has no columns out of sight.
  const { isToBeApproved } = useMarkdownActions();
  return (
    <div className="markdown-table" dir={dir}>
      <table className={isToBeApproved ? 'w-full table-fixed [&_th]:whitespace-normal!' : undefined}>{children}</table>
    </div>
  );
}

/**
 * The component table is fixed, so a surface can't pass its own picture component through it. The
 * context carries it instead, and `Picture` stands in where no surface has set one.
 */
function SurfacePicture(props: ComponentProps<'img'>) {
  const { Image = Picture } = useContext(MarkdownImageContext);
  return <Image {...props} />;
}

/** Of a text that is to be approved, or of a part of it. */
const Source = ({ children }: ComponentProps<'samp'>) => (
  <samp>
    <ForeignText>{String(children)}</ForeignText>
  </samp>
);

/** Plain elements: their look comes from the style sheet, not from the classes that the library gives its own. */
const plain = <Tag extends string>(tag: Tag) => tag as never;
/**
 * Built once, outside of any component, so that every render passes the same object. The tags in
 * the list map to their own names, which React draws as bare elements.
 */
const COMPONENTS = {
  a: Link,
  code: BlockCode,
  img: SurfacePicture,
  inlineCode: InlineCode,
  samp: Source,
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

/**
 * Taken out of the defaults so that it can go back in with an option of its own, and isn't there
 * twice.
 */
const { gfm, ...otherPlugins } = defaultRemarkPlugins;
/**
 * `flat()` accepts the plugin both bare and as a pair with its options, and `[0]` then takes the
 * plugin alone.
 */
const SHARED_PLUGINS = [
  // One "~" stands between two numbers, and two such ranges would strike out what is between them.
  [[gfm].flat()[0], { singleTilde: false }],
  ...Object.values(otherPlugins),
  readWrittenPaths,
  readWithoutBlanks,
  withinBudget,
] as NonNullable<StreamdownProps['remarkPlugins']>;
/**
 * The two lists differ in their last plugin only: a text that is to be approved gets
 * `nothingUnseen`, and its `<br>` tags are not turned into breaks here. Both are constants, so
 * their identity doesn't change between renders.
 */
const REMARK_PLUGINS = [...SHARED_PLUGINS, readLineBreaks];
const REMARK_PLUGINS_TO_APPROVE = [...SHARED_PLUGINS, nothingUnseen];

/**
 * Draws a single chapter, or a section of one, not necessarily the whole text. The checks for cost
 * and approval have already been made in `Checked`.
 */
function Formatted(props: MarkdownProps) {
  const {
    children: text,
    isStreaming = false,
    className,
    onUrlClick,
    onFileClick,
    wrapBlock,
    diagramWithoutExpand,
    isToBeApproved,
  } = props;
  const math = useMathPlugin(text);
  const plugins = useMemo(() => (math ? { math } : undefined), [math]);
  // The props are a new object on every render. Without the memo, each consumer of the context
  // would render again with every new piece of text, even if no action had changed.
  const actions = useMemo(
    () => ({ onUrlClick, onFileClick, wrapBlock, diagramWithoutExpand, isToBeApproved }),
    [onUrlClick, onFileClick, wrapBlock, diagramWithoutExpand, isToBeApproved],
  );
  // Unfinished syntax is repaired only while the text streams, and only as long as that is cheap.
  // Without a `BlockComponent`, which is the case for approval, Streamdown uses its own block.
  return (
    <MarkdownActionsContext value={actions}>
      {/* Always the streaming mode: changing it when the text is complete would draw everything anew. */}
      <Streamdown
        mode="streaming"
        className={cn('markdown', hasEndlessWord(text) && '[font-kerning:none]', className)}
        components={COMPONENTS}
        BlockComponent={isToBeApproved ? undefined : PiecewiseBlock}
        plugins={plugins}
        remarkPlugins={isToBeApproved ? REMARK_PLUGINS_TO_APPROVE : REMARK_PLUGINS}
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

/**
 * While a text grows, its finished chapters keep the same string and the same `isStreaming`, so
 * they are skipped and only the last one is parsed again. This holds as long as the callers pass
 * stable callbacks.
 */
const MemoizedFormatted = memo(Formatted);

/**
 * Multiplied by the number of source lines, it gives the height that a waiting chapter is
 * announced with: 10 lines make 230.
 */
const LINE_HEIGHT = 23;

/**
 * Decides how the text is shown: as plain source, as one chapter with collapsible sections, or as
 * a row of chapters.
 */
function Checked({ text, ...props }: MarkdownProps & { text: string }) {
  const { isToBeApproved, isStreaming, collapsible } = props;
  // Measured once, from the text of the first render, and then kept. A size that followed the
  // growing text could move the cuts, and chapters already drawn would change.
  const [sizeOfFirst] = useState(() => sizeOfFirstChapter(text));
  // `undefined` means too hard to parse, which leads to the plain source below. The check comes
  // first, so such a text is neither normalised nor cut.
  const chapters = useMemo(
    () => (isTooHardToParse(text) ? undefined : cutIntoChapters(normaliseInlineMath(text), sizeOfFirst)),
    [text, sizeOfFirst],
  );
  // An empty list of chapters still yields an empty first one, so `draw` has a string to work
  // with.
  const [first = '', ...later] = chapters ?? [];
  const isSpread = isToBeApproved && hasEmptyStretch(text);
  // What is to be approved has to be there from the start.
  if (!chapters || isSpread || (later.length > 0 && isToBeApproved)) {
    const source = isToBeApproved ? <Source>{text}</Source> : text;
    return <PlainText text={source} className={cn('markdown', props.className)} />;
  }
  // Only the last chapter may still be growing. The ones before it are passed as complete even
  // while the text streams.
  const draw = (part: string, isLast = true) => (
    <MemoizedFormatted {...props} isStreaming={isStreaming && isLast}>
      {part}
    </MemoizedFormatted>
  );
  // Sections collapse only in a text of one chapter. A longer one is drawn without them, even when
  // `collapsible` is set.
  if (collapsible && later.length === 0) return <CollapsibleSections text={first} draw={draw} />;
  return (
    <>
      {draw(first, later.length === 0)}
      {later.map((chapter, index) => (
        <InTurn key={index} name={chapter} height={countLines(chapter) * LINE_HEIGHT}>
          <div className="pt-3 has-[>*>:is(h1,h2):first-child]:pt-6.5">{draw(chapter, index === later.length - 1)}</div>
        </InTurn>
      ))}
    </>
  );
}

export function Markdown(props: MarkdownProps) {
  const { children, className, isStreaming, isToBeApproved } = props;
  // For approval only the line endings are unified, so "a\r\nb\rc" becomes "a\nb\nc" and the words
  // stay as they were written. Any other text may have its endless words broken.
  const source = useMemo(
    () => (isToBeApproved ? children.replaceAll(/\r\n?/g, '\n') : breakEndlessWords(children)),
    [children, isToBeApproved],
  );
  const text = usePacedText(source, isStreaming);
  // While streaming, the reset key is a constant `true`, so new text doesn't change it. Once the
  // text is complete, the text itself is the key.
  return (
    <DrawGuard text={text} className={cn('markdown', className)} resetKey={isStreaming || text}>
      <Checked {...props} text={text} />
    </DrawGuard>
  );
}

export const MemoizedMarkdown = memo(Markdown);
