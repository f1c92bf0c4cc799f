/*
 * Chooses how a fenced block is shown: as a diagram, in a viewer of its own, or as plain code.
 * `BlockCode` gets language and code out of the parsed element, while a caller that already has
 * them can use `FencedBlock` directly. Both end in the same choice, and whatever is chosen passes
 * through the surface's `wrapBlock`, if there is one.
 */
import { lazy, Suspense, useContext, type ComponentProps, type ComponentType, type ReactNode } from 'react';
import { useIsCodeFenceIncomplete } from 'streamdown/core';
import { DrawGuard } from '../../foreign/DrawGuard.tsx';
import { usePlatform, type PlatformActions } from '../../platform/PlatformContext.tsx';
import { CodeBlock } from '../code/CodeBlock.tsx';
import { useMarkdownActions, type BlockKind, type SourcePosition } from '../MarkdownContext.tsx';
import { MermaidDiagram } from '../diagrams/MermaidDiagram.tsx';
import { InPreviewedFileContext, type BlockProps } from './BlockFrame.tsx';

interface RichBlock {
  kind: BlockKind;
  Block: ComponentType<BlockProps>;
  /** Without this action the block is not offered. */
  needs?: keyof PlatformActions;
}

/**
 * Loaded on first use. Declared apart from the map where several languages share one viewer.
 */
const FileBlock = lazy(() => import('./FileBlock.tsx'));
const LatexBlock = lazy(() => import('./LatexBlock.tsx'));
const TableBlock = lazy(() => import('./TableBlock.tsx'));

/**
 * The keys are lower case, as the language is lowered before the lookup. In a `Map`, a language
 * called "constructor" finds nothing, where a plain object would return an inherited member.
 */
const RICH_BLOCKS = new Map<string, RichBlock>([
  ['diff', { kind: 'code', Block: lazy(() => import('./DiffBlock.tsx')) }],
  ['json', { kind: 'code', Block: lazy(() => import('./JsonBlock.tsx')) }],
  ['datatable', { kind: 'datatable', Block: TableBlock }],
  ['spreadsheet', { kind: 'spreadsheet', Block: TableBlock }],
  ['html-preview', { kind: 'html-preview', Block: FileBlock, needs: 'onReadFile' }],
  ['pdf-preview', { kind: 'pdf-preview', Block: FileBlock, needs: 'onReadFileBinary' }],
  ['image-preview', { kind: 'image-preview', Block: FileBlock, needs: 'onReadFileDataUrl' }],
  ['markdown-preview', { kind: 'markdown-preview', Block: FileBlock, needs: 'onReadFile' }],
  ['latex', { kind: 'latex', Block: LatexBlock }],
  ['math', { kind: 'latex', Block: LatexBlock }],
]);

/**
 * Joins nested arrays of strings in order. Anything else, such as an element or a number, adds
 * nothing.
 */
const textOf = (children: ReactNode): string =>
  Array.isArray(children) ? children.map(textOf).join('') : typeof children === 'string' ? children : '';

interface FencedBlockProps {
  code: string;
  language: string;
  isIncomplete: boolean;
  position?: SourcePosition;
}

/** A block stays plain code while it is written, while its viewer loads, and when that fails. */
export function FencedBlock({ code, language: written, isIncomplete, position }: FencedBlockProps) {
  const language = written.toLowerCase();
  const { wrapBlock, diagramWithoutExpand, isToBeApproved } = useMarkdownActions();
  const platform = usePlatform();
  const isInPreviewedFile = useContext(InPreviewedFileContext);
  // Hands the surface the bare source next to the drawn block. `position` is undefined for a block
  // that did not come through the parser.
  const wrap = (kind: BlockKind, block: ReactNode) => (wrapBlock ? wrapBlock(kind, code, block, position) : block);
  if (language === 'mermaid')
    return wrap(
      'mermaid',
      <MermaidDiagram source={code} isIncomplete={isIncomplete} canExpand={code !== diagramWithoutExpand} />,
    );
  // Serves as the result when no viewer applies, as the placeholder while one loads, and as the
  // way out for a viewer that can't read its text.
  const plain = <CodeBlock code={code} language={language || undefined} isIncomplete={isIncomplete} />;
  const rich = RICH_BLOCKS.get(language);
  // A viewer leaves out what it has no place for, or shows a file that can change after the yes.
  if (!rich || isToBeApproved || isIncomplete || (rich.needs && !platform[rich.needs])) return wrap('code', plain);
  // The context is set around a previewed Markdown file. A file that names itself would otherwise
  // open itself again without end.
  if (language === 'markdown-preview' && isInPreviewedFile) return wrap('code', plain);
  // The guard stands outside `Suspense`, so it also covers a viewer whose module fails to load.
  return wrap(
    rich.kind,
    <DrawGuard text={code} resetKey={code} fallback={plain}>
      <Suspense fallback={plain}>
        <rich.Block code={code} language={language} fallback={plain} />
      </Suspense>
    </DrawGuard>,
  );
}

export function BlockCode({
  className,
  children,
  node,
}: ComponentProps<'code'> & { node?: { position?: SourcePosition } }) {
  const isIncomplete = useIsCodeFenceIncomplete();
  // The suffix lets "language-c++" and "language-c#" keep their full names. Without a language
  // class the result is an empty string, which finds no viewer.
  const language = /language-([\w-]+(?:\+\+|#)?)/.exec(className ?? '')?.[1] ?? '';
  // Takes off one line break at the end, so blank lines that belong to the code remain.
  const code = textOf(children).replace(/\n$/, '');
  return <FencedBlock code={code} language={language} isIncomplete={isIncomplete} position={node?.position} />;
}
