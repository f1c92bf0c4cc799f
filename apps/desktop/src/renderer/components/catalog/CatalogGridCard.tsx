/*
 * Draws the cards of the catalog grid. In an entry's card, one button is stretched over the whole
 * area, and the text above it lets the pointer through, so the add pill and the docs link can be
 * siblings of that button instead of buttons nested in a button. With `onOpen` the card opens the
 * details and the pill adds; without it the card itself adds and the pill is inert, there for its
 * looks. The class strings for pill and category are exported so that the details panel looks the
 * same.
 */
import type { CatalogDomain } from '@velto/shared/catalog/types';
import { cn, IconButton } from '@velto/ui';
import { Check, CirclePlus, ExternalLink, Plus } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { categoryName, taglineOf, type AnyCatalogEntry } from './catalog-entries.ts';
import { EntryIcon } from './EntryIcon.tsx';

/**
 * The hover colour is tied to `enabled:`, so a locked pill does not react to the pointer. Icons
 * get their size from here, which is why callers pass them without one.
 */
export const ADD_PILL =
  'bg-accent/10 text-accent-ink enabled:hover:bg-accent/20 flex h-6 shrink-0 items-center gap-1 rounded-full px-2 text-sm font-medium [&>svg]:size-3';
export const CATEGORY = 'text-faint block text-xs tracking-wide uppercase';

interface CatalogGridCardProps {
  domain: CatalogDomain;
  entry: AnyCatalogEntry;
  /**
   * Marks the icon with a check and, unless the card is locked, tints it; on its own it does not
   * stop another add.
   */
  isInUse: boolean;
  /**
   * Turns off adding only: where `onOpen` is given, the card can still be opened.
   */
  isLocked: boolean;
  onPick: () => void;
  /** Without it the whole card adds. */
  onOpen?: () => void;
}

export function CatalogGridCard({ domain, entry, isInUse, isLocked, onPick, onOpen }: CatalogGridCardProps) {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  const { name, category, docsUrl } = entry;
  // Many cards stand on one page, so each needs an id of its own for `aria-describedby` to point
  // at its own text.
  const textId = useId();
  const addText = t(isLocked ? 'catalog.addedShort' : 'catalog.add');
  // Begins with the words that the pill shows, so the spoken name contains the visible one. The
  // card's button takes this label too when a click on it adds.
  const addLabel = `${addText} ${name}`;
  return (
    <div className={cn('group relative', isLocked && 'opacity-65')}>
      <button
        type="button"
        aria-label={onOpen ? `${t('common.details')}: ${name}` : addLabel}
        aria-describedby={textId}
        disabled={isLocked && !onOpen}
        className={cn(
          'border-line enabled:hover:bg-fill-1 absolute inset-0 rounded-lg border',
          isInUse && !isLocked && 'border-success/40 bg-success/5',
        )}
        onClick={onOpen ?? onPick}
      />
      <div id={textId} className="pointer-events-none relative flex flex-col gap-2 p-[13px]">
        <span className="relative w-fit">
          <EntryIcon domain={domain} entry={entry} size="md" />
          {isInUse && (
            <Check
              className="bg-success text-background absolute -right-1 -bottom-1 size-3.5 rounded-full p-0.5"
              strokeWidth={4}
            />
          )}
        </span>
        <span>
          <span className="line-clamp-2 font-medium">{name}</span>
          <span className={CATEGORY}>{categoryName(category)}</span>
        </span>
        <span className="text-muted line-clamp-2 pr-5 text-sm">{taglineOf(entry)}</span>
      </div>
      <button
        type="button"
        aria-label={addLabel}
        inert={!onOpen}
        disabled={isLocked}
        className={cn(ADD_PILL, 'absolute top-3 right-3', isLocked && 'bg-success/10 text-success-ink')}
        onClick={onPick}
      >
        {isLocked ? <Check /> : <Plus />}
        {addText}
      </button>
      {docsUrl && (
        <IconButton
          icon={<ExternalLink />}
          label={t('common.learnMore')}
          className="absolute right-1 bottom-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          onClick={() => onOpenUrl(docsUrl)}
        />
      )}
    </div>
  );
}

/**
 * `label` is taken out so that it does not reach the DOM button. The other props are spread after
 * `type` and before `className`: a caller can change the type, but a class name passed in is
 * overridden. An empty `label` is shown as it is, since only a missing one falls back to the
 * translation.
 */
export function CatalogAddCustomCard({ label, ...button }: ComponentProps<'button'> & { label?: string }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      {...button}
      className="border-line-strong text-muted hover:bg-fill-1 hover:text-foreground flex min-h-32 flex-col items-center justify-center gap-2 rounded-lg border border-dashed font-medium"
    >
      <CirclePlus className="size-6" strokeWidth={1.5} />
      {label ?? t('catalog.addCustom')}
    </button>
  );
}
