/*
 * Search box that walks through the pages holding a query, not through single matches. The query
 * belongs to the parent; only the position in the list of found pages is kept here. Buttons and
 * the Enter key change that position, and an effect then reports the page to the parent.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { useEffect, useState, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../widgets/IconButton.tsx';
import { Spinner } from '../../widgets/Spinner.tsx';
import { usePagesWith } from './pdf-search.ts';

interface PdfSearchProps {
  pdf: PDFDocumentProxy;
  query: string;
  onQueryChange: (query: string) => void;
  onShowPage: (index: number) => void;
}

/** Steps through the pages that hold the query. */
export function PdfSearch({ pdf, query, onQueryChange, onShowPage }: PdfSearchProps) {
  const { t } = useTranslation();
  const pages = usePagesWith(pdf, query);
  const [position, setPosition] = useState(0);
  const count = pages?.length ?? 0;
  // `onShowPage` is a dependency, so the parent must keep it stable: a new function on each render
  // would pull the reader back to the match.
  useEffect(() => {
    if (pages?.length) onShowPage(pages[position] ?? pages[0]!);
  }, [pages, position, onShowPage]);
  // Adding `count` lets the step wrap backwards: with 3 pages, going back from 0 gives (0 - 1 + 3)
  // % 3 = 2.
  const step = (by: number) => count > 0 && setPosition((position + by + count) % count);
  const stepOnEnter = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms the characters and must not step.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    step(event.shiftKey ? -1 : 1);
  };
  return (
    <div className="bg-popover ring-line flex h-8 min-w-0 items-center rounded-md pr-0.5 ring-1">
      <input
        value={query}
        aria-label={t('common.search')}
        placeholder={t('common.search')}
        className="placeholder:text-faint w-36 min-w-0 px-2.5 text-sm outline-none"
        onChange={({ target }) => {
          setPosition(0);
          onQueryChange(target.value);
        }}
        onKeyDown={stepOnEnter}
      />
      {query.trim() && (
        <>
          <span role="status" className="text-muted px-1 text-sm tabular-nums">
            {pages ? `${count && position + 1} / ${count}` : <Spinner />}
          </span>
          <IconButton icon={<ChevronUp />} label={t('chat.previousMatch')} tooltip={false} onClick={() => step(-1)} />
          <IconButton icon={<ChevronDown />} label={t('chat.nextMatch')} tooltip={false} onClick={() => step(1)} />
        </>
      )}
    </div>
  );
}
