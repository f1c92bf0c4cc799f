/*
 * Draws the folder listing of a server: the path as clickable crumbs and the folders as rows.
 * Neither part loads anything or keeps state; both report a path to the parent, which fetches the
 * listing and passes it back. A click only highlights a row, while a double click or the right
 * arrow key opens it.
 */
import { cn, Spinner } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { ChevronRight, Folder, FolderSymlink } from 'lucide-react';
import { Fragment, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import type { Listing } from './use-server-listing.ts';

export function Breadcrumbs({ listing, onOpen }: { listing?: Listing; onOpen: (path: string) => void }) {
  // Without a listing the bar stays, empty, at its fixed height, so what stands below does not
  // jump when the crumbs arrive.
  return (
    <div className="text-muted flex h-7 shrink-0 items-center overflow-x-auto text-sm">
      {listing?.breadcrumbs.map(({ name, path }, index) => (
        <Fragment key={path}>
          {index > 0 && <ChevronRight className="text-faint size-3 shrink-0" />}
          <button
            type="button"
            className="hover:bg-fill-2 last:text-foreground shrink-0 rounded-sm px-1.5 py-0.5"
            onClick={() => onOpen(path)}
          >
            {name}
          </button>
        </Fragment>
      ))}
    </div>
  );
}

interface FolderListProps {
  listing?: Listing;
  isLoading: boolean;
  error?: string;
  selectedPath?: string;
  onHighlight: (path: string | undefined) => void;
  onOpen: (path: string) => void;
}

/**
 * Moves the focus to the neighbouring row, and relies on the rows being direct siblings in the
 * DOM. A key other than up or down finds nothing in the lookup, and the last row has no next
 * sibling, so the focus stays.
 */
function stepThroughRows({ key, currentTarget: row }: KeyboardEvent<HTMLElement>): void {
  const next = { ArrowDown: row.nextElementSibling, ArrowUp: row.previousElementSibling }[key];
  if (next instanceof HTMLElement) takeFocus(next);
}

export function FolderList({ listing, isLoading, error, selectedPath, onHighlight, onOpen }: FolderListProps) {
  const { t } = useTranslation();
  if (isLoading) {
    return (
      <p role="status" className="text-muted m-auto flex items-center gap-2">
        <Spinner /> {t('serverFolders.loading')}
      </p>
    );
  }
  if (error) {
    return (
      <p role="alert" className="text-destructive-ink m-auto p-4 text-center [overflow-wrap:anywhere]">
        {error}
      </p>
    );
  }
  if (!listing) return null;
  const { entries, truncated, totalEntries: total } = listing;
  if (entries.length === 0) return <p className="text-muted m-auto p-4 text-center">{t('serverFolders.empty')}</p>;
  // Only the first row is a tab stop; the arrow keys reach the rest. Clicking a highlighted row
  // passes undefined, which clears it. A double click fires two clicks before it, so a plain row
  // is highlighted, cleared and then opened.
  return (
    <>
      {truncated && (
        <p className="text-muted px-2 py-1.5 text-sm">
          {t('serverFolders.truncated', { shown: entries.length, total })}
        </p>
      )}
      {entries.map(({ name, path, isSymlink }, index) => (
        <button
          key={path}
          type="button"
          tabIndex={index === 0 ? 0 : -1}
          aria-pressed={path === selectedPath}
          className={cn(
            'flex h-8 shrink-0 items-center gap-2 rounded-md px-2 text-left -outline-offset-2 [&>svg]:size-4 [&>svg]:shrink-0',
            path === selectedPath ? 'bg-fill-3' : 'hover:bg-fill-1',
          )}
          onClick={() => onHighlight(path === selectedPath ? undefined : path)}
          onDoubleClick={() => onOpen(path)}
          onKeyDown={(event) => (event.key === 'ArrowRight' ? onOpen(path) : stepThroughRows(event))}
        >
          {isSymlink ? <FolderSymlink className="text-muted" /> : <Folder className="text-muted" />}
          <span className="truncate">{name}</span>
          {isSymlink && <span className="text-faint ml-auto text-sm">{t('serverFolders.symlink')}</span>}
        </button>
      ))}
    </>
  );
}
