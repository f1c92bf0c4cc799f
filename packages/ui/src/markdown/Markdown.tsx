import { memo, useMemo, type ComponentProps, type ReactNode } from 'react';
import { defaultRehypePlugins, Streamdown, useIsCodeFenceIncomplete } from 'streamdown/core';
import { cn } from '../cn.ts';
import { CodeBlock } from './CodeBlock.tsx';
import { normaliseInlineMath } from './inline-math.ts';
import { InlineCode } from './InlineCode.tsx';
import { isWebAddress, toFilePath } from './links.ts';
import { MarkdownActionsContext, useMarkdownActions } from './MarkdownContext.tsx';
import { MermaidDiagram } from './MermaidDiagram.tsx';
import { useMathPlugin } from './use-math.ts';

export type RenderMode = 'minimal' | 'full';

export interface MarkdownProps {
  children: string;
  mode?: RenderMode;
  isStreaming?: boolean;
  className?: string;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
}

function Link({ href = '', children }: ComponentProps<'a'>) {
  const { onUrlClick, onFileClick } = useMarkdownActions();
  const open = (event: React.MouseEvent) => {
    event.preventDefault();
    if (isWebAddress(href)) onUrlClick?.(href);
    else if (href && !href.startsWith('#')) onFileClick?.(toFilePath(href));
  };
  return (
    <a href={href} title={href} rel="noreferrer" onClick={open} onAuxClick={open}>
      {children}
    </a>
  );
}

const textOf = (children: ReactNode): string =>
  Array.isArray(children) ? children.map(textOf).join('') : typeof children === 'string' ? children : '';

function BlockCode({ className, children }: ComponentProps<'code'>) {
  const isIncomplete = useIsCodeFenceIncomplete();
  const language = /language-([\w-]+)/.exec(className ?? '')?.[1];
  const code = textOf(children).replace(/\n$/, '');
  if (language === 'mermaid') return <MermaidDiagram source={code} isIncomplete={isIncomplete} />;
  return <CodeBlock code={code} language={language} isIncomplete={isIncomplete} />;
}

function Table({ children }: ComponentProps<'table'>) {
  return (
    <div className="markdown-table">
      <table>{children}</table>
    </div>
  );
}

/** Plain elements: their look comes from the style sheet, not from the classes that the library gives its own. */
const plain = <Tag extends string>(tag: Tag) => tag as never;
const COMPONENTS = {
  a: Link,
  code: BlockCode,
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
      'img',
    ].map((tag) => [tag, plain(tag)]),
  ),
};

type Plugin = (this: unknown, options?: unknown) => unknown;

/**
 * The library writes the options of its plugins out as text for every paragraph, to find a processor that it has
 * made before. A plugin that holds its options is found by itself.
 */
const REHYPE_PLUGINS = Object.values(defaultRehypePlugins).map((plugin) => {
  if (!Array.isArray(plugin)) return plugin;
  const [attach, options] = plugin as unknown as [Plugin, unknown];
  const withOptions = function (this: unknown) {
    return attach.call(this, options);
  };
  return withOptions as () => undefined;
});

export function Markdown({ children, isStreaming = false, className, onUrlClick, onFileClick }: MarkdownProps) {
  const text = useMemo(() => normaliseInlineMath(children), [children]);
  const math = useMathPlugin(text);
  const plugins = useMemo(() => (math ? { math } : undefined), [math]);
  const actions = useMemo(() => ({ onUrlClick, onFileClick }), [onUrlClick, onFileClick]);
  return (
    <MarkdownActionsContext value={actions}>
      {/* Always the streaming mode: changing it when the text is complete would draw everything anew. */}
      <Streamdown
        mode="streaming"
        className={cn('markdown', className)}
        components={COMPONENTS}
        plugins={plugins}
        rehypePlugins={REHYPE_PLUGINS}
        parseIncompleteMarkdown={isStreaming}
        isAnimating={isStreaming}
        controls={false}
        linkSafety={{ enabled: false }}
      >
        {text}
      </Streamdown>
    </MarkdownActionsContext>
  );
}

export const MemoizedMarkdown = memo(Markdown);
