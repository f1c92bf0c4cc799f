/*
 * Finds the headings of a Markdown text, frees them of inline marks and draws them as buttons
 * indented by level. The component holds no position of its own: the caller passes the current
 * line in, and learns from onHeadingClick which line was picked.
 */
import { cn, findHeadings, type MarkdownHeading } from '@velto/ui';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';

interface TableOfContentsProps {
  content: string;
  cursorLine: number;
  onHeadingClick: (line: number) => void;
  className?: string;
}

const INDENT = 12;
/**
 * Each mark is replaced by its first group, so a link leaves its label. Double stars must go
 * before single ones: the single pattern would turn `**Steps**` into `*Steps*`, which the double
 * one no longer matches.
 */
const INLINE_MARKS = [
  /!?\[([^[\]]*)\]\([^)]*\)/g,
  /\*\*([^*]+)\*\*/g,
  /__([^_]+)__/g,
  /\*([^*]+)\*/g,
  /\b_([^_]+)_\b/g,
  /`([^`]+)`/g,
  /~~([^~]+)~~/g,
];

export const extractHeadings = (content: string): MarkdownHeading[] =>
  findHeadings(content).map((heading) => ({
    ...heading,
    text: INLINE_MARKS.reduce((bare, mark) => bare.replace(mark, '$1'), heading.text).trim(),
  }));

/** The outline of a Markdown text, beside its editor. */
export function TableOfContents({ content, cursorLine, onHeadingClick, className }: TableOfContentsProps) {
  const { t } = useTranslation();
  const headings = useMemo(() => extractHeadings(content), [content]);
  if (headings.length === 0)
    return <p className={cn('text-faint p-6 text-center', className)}>{t('tableOfContents.noHeadings')}</p>;
  // Undefined while the cursor is above the first heading, and then no entry is marked.
  const active = headings.findLast(({ line }) => line <= cursorLine);
  // Indents count from the highest level present: with only h2 and h3, an h2 gets (2 - 2 + 1) * 12
  // = 12 pixels and an h3 24.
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
