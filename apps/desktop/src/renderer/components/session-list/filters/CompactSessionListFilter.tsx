/*
 * Offers filters and grouping in a drawer for narrow windows. Choices come from the shared
 * filtering state and carry their own set function, so a tap acts on that state directly, with no
 * step to confirm. The text typed in the sheet is local and narrows the statuses and labels; while
 * it holds more than spaces, the pinned summary and the grouping are hidden.
 */
import { Drawer, DrawerContent, DrawerTitle, DrawerTrigger } from '@velto/ui';
import { Check, Flag } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ListSearchField } from '../../entities/ListSearchField.tsx';
import { Button } from '../../ui/button.tsx';
import { ChoiceName, FilterButton, FilterModeBadge, type FilterControlProps } from './filter-parts.tsx';
import { offeredGroupings } from './grouping.tsx';
import { searchChoices, type FilterChoice } from './use-list-filters.tsx';

/**
 * Shared by the filter rows and the grouping buttons, so that both keep the same height for touch.
 */
const ROW =
  'active:bg-fill-2 hover:bg-fill-1 flex h-11 min-w-0 flex-1 items-center gap-2.5 rounded-md px-2.5 disabled:opacity-60 [&>.lucide]:size-4';
const CHIP = 'bg-fill-2 text-muted flex h-7 max-w-full items-center gap-1.5 rounded-md px-2 text-sm';

/**
 * Counts its children so that a heading without rows is not drawn. A caller must pass a single
 * array expression, since a lone element would have no length.
 */
function Section({ title, children }: { title: string; children: ReactNode[] }) {
  if (children.length === 0) return null;
  return (
    <section>
      <h3 className="text-faint px-2.5 pt-3 pb-1 text-xs font-medium tracking-wide uppercase">{title}</h3>
      {children}
    </section>
  );
}

/**
 * The name turns the filter on or off, and the badge beside it switches between include and
 * exclude. Tapping the name of an excluded choice clears it rather than including it; the next tap
 * includes it.
 */
function FilterRow({ choice }: { choice: FilterChoice }) {
  const { t } = useTranslation();
  const { mode, isPinned, set } = choice;
  const isIncluded = mode === 'include';
  // The pressed state is true for exclude as well, because it tells whether the choice filters at
  // all. Which way it filters is left to the badge button, whose label names the mode it would
  // switch to.
  return (
    <div className="flex">
      <button
        type="button"
        disabled={isPinned}
        aria-pressed={mode !== undefined}
        className={ROW}
        onClick={() => set(mode ? undefined : 'include')}
      >
        <ChoiceName choice={choice} showsPath />
      </button>
      {mode && (
        <button
          type="button"
          aria-label={t(isIncluded ? 'filter.switchToExclude' : 'filter.switchToInclude')}
          className="px-2"
          onClick={() => set(isIncluded ? 'exclude' : 'include')}
        >
          <FilterModeBadge mode={mode} className="size-7" />
        </button>
      )}
    </div>
  );
}

function PinnedSummary({ filtering }: Pick<FilterControlProps, 'filtering'>) {
  const { t } = useTranslation();
  // The flat labels are used so that a pinned label deep in the tree is found too.
  const pinned = [...filtering.statuses, ...filtering.flatLabels].filter(({ isPinned }) => isPinned);
  // With nothing pinned the wrapper has no child nodes, and empty:hidden then takes its padding
  // away as well.
  return (
    <div className="flex flex-wrap gap-1.5 px-2.5 pt-3 empty:hidden">
      {filtering.pinnedFlagged && (
        <span className={CHIP}>
          <Flag className="size-3.5" />
          {t('sidebar.flagged')}
          <Check className="size-3.5" />
        </span>
      )}
      {pinned.map((choice) => (
        <span key={choice.key} className={CHIP}>
          <ChoiceName choice={choice} />
        </span>
      ))}
    </div>
  );
}

function FilterSheet({ filtering, grouping }: FilterControlProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  // Spaces alone do not count as a search, so the pinned summary and the grouping stay in view.
  const isSearching = text.trim() !== '';
  const rowsOf = (choices: FilterChoice[]) =>
    searchChoices(choices, text).map((choice) => <FilterRow key={choice.key} choice={choice} />);
  // The rows are built before the markup because their number decides both whether a section is
  // drawn and whether the sheet says that there are no results.
  const [statuses, labels] = [rowsOf(filtering.statuses), rowsOf(filtering.flatLabels)];
  return (
    <>
      <ListSearchField
        value={text}
        onChange={setText}
        placeholder={t('sidebar.searchStatusesLabels')}
        closeLabel={t('common.clear')}
        onClose={() => setText('')}
      />
      <div className="min-h-0 overflow-y-auto px-2 pb-3">
        {!isSearching && <PinnedSummary filtering={filtering} />}
        <Section title={t('sidebar.statuses')}>{statuses}</Section>
        <Section title={t('sidebar.labels')}>{labels}</Section>
        {statuses.length + labels.length === 0 && (
          <p className="text-faint py-6 text-center">{t('common.noResults')}</p>
        )}
        {!isSearching && !grouping.isStateSubView && (
          <Section title={t('sidebar.group')}>
            {offeredGroupings(grouping).map(({ mode, icon: Icon, label }) => (
              <button
                key={mode}
                type="button"
                aria-pressed={mode === grouping.value}
                className={`${ROW} w-full`}
                onClick={() => grouping.onChange(mode)}
              >
                <Icon className="text-muted" />
                <span className="flex-1 text-left">{t(label)}</span>
                {mode === grouping.value && <Check />}
              </button>
            ))}
          </Section>
        )}
      </div>
    </>
  );
}

/** Filters and grouping of a narrow window: a sheet without submenus. */
export function CompactSessionListFilter(props: FilterControlProps) {
  const { t } = useTranslation();
  // Changed through the drawer's own callback: neither choosing nor clearing sets it, so several
  // filters can be set in one visit.
  const [open, setOpen] = useState(false);
  const { isFiltering, clear } = props.filtering;
  return (
    <Drawer open={open} onOpenChange={setOpen}>
      <DrawerTrigger>
        <FilterButton isFiltering={isFiltering} />
      </DrawerTrigger>
      <DrawerContent className="max-h-[75%]">
        <div className="flex h-12 shrink-0 items-center justify-between pr-2 pl-4.5">
          <DrawerTitle>{t('sidebar.filterChats')}</DrawerTitle>
          {isFiltering && (
            <Button variant="ghost" onClick={clear}>
              {t('common.clear')}
            </Button>
          )}
        </div>
        <FilterSheet {...props} />
      </DrawerContent>
    </Drawer>
  );
}
