import { cn } from '@velto/ui';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';

export interface TocHeading {
  text: string;
  level: number;
  line: number;
}

interface TableOfContentsProps {
  content: string;
  cursorLine: number;
  onHeadingClick: (line: number) => void;
  className?: string;
}

const INDENT = 12;
const INLINE_MARKS = [
  /!?\[([^\]]*)\]\([^)]*\)/g,
  /\*\*([^*]+)\*\*/g,
  /__([^_]+)__/g,
  /\*([^*]+)\*/g,
  /\b_([^_]+)_\b/g,
  /`([^`]+)`/g,
  /~~([^~]+)~~/g,
];

export function extractHeadings(content: string): TocHeading[] {
  let openFence: string | undefined;
  return content.split('\n').flatMap((source, index) => {
    const fence = /^ {0,3}(`{3,}|~{3,})/.exec(source)?.[1];
    if (!openFence) openFence = fence;
    else if (fence?.startsWith(openFence)) openFence = undefined;
    const [, marks, rest] = /^(#{1,6})\s+(.+)/.exec(source) ?? [];
    if (openFence || !marks || !rest) return [];
    const text = INLINE_MARKS.reduce((bare, mark) => bare.replace(mark, '$1'), rest).trim();
    return { text, level: marks.length, line: index + 1 };
  });
}

/** The outline of a Markdown text, beside its editor. */
export function TableOfContents({ content, cursorLine, onHeadingClick, className }: TableOfContentsProps) {
  const { t } = useTranslation();
  const headings = useMemo(() => extractHeadings(content), [content]);
  if (headings.length === 0)
    return <p className={cn('text-faint p-6 text-center', className)}>{t('tableOfContents.noHeadings')}</p>;
  const active = headings.findLast(({ line }) => line <= cursorLine);
  const topLevel = Math.min(...headings.map(({ level }) => level));
  return (
    <nav className={cn('overflow-y-auto p-1', className)}>
      {headings.map(({ text, level, line }) => (
        <button
          key={line}
          type="button"
          aria-current={line === active?.line}
          className={cn(
            'hover:bg-fill-1 block w-full rounded-sm py-1 pr-2 text-left',
            line === active?.line ? 'bg-fill-1 font-medium' : 'text-muted',
          )}
          style={{ paddingLeft: (level - topLevel + 1) * INDENT }}
          onClick={() => onHeadingClick(line)}
        >
          <span className="line-clamp-2">{text}</span>
        </button>
      ))}
    </nav>
  );
}
