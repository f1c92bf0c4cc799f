/*
 * Shows one domain of the catalog as a filterable grid and adds a picked entry through a dialog.
 * The catalog sits in module-level atoms that mounted browsers share: the first reader triggers
 * the load, which takes the local copy first and then a refresh. Filter and picked entry are local
 * to a browser. useUsage wraps the caller's onAdd, so that a success marks the card before the
 * workspace's own list catches up.
 */
import type { Catalog, CatalogDomain } from '@velto/shared/catalog/types';
import { cn, IconButton } from '@velto/ui';
import { atom, useAtomValue } from 'jotai';
import { SearchX, X } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { ListSearchField } from '../entities/ListSearchField.tsx';
import { PanelHeader } from '../panel/PanelHeader.tsx';
import { Button } from '../ui/button.tsx';
import { FilterChip } from '../ui/display/filter-chip.tsx';
import { LoadingIndicator } from '../ui/display/loading-indicator.tsx';
import { EntityListEmptyScreen } from '../ui/entity/entity-list-empty.tsx';
import { AddEntryDialog } from './AddEntryDialog.tsx';
import {
  asTool,
  categoryName,
  entryKey,
  filterEntries,
  type AnyCatalogEntry,
  type CatalogFilter,
} from './catalog-entries.ts';
import { CatalogGridCard } from './CatalogGridCard.tsx';
import type { CatalogAdd } from './use-catalog-add.ts';

/**
 * Loading starts as true and ends with the first read, whether it succeeds or fails. A missing
 * catalog after that means that no read has worked yet.
 */
const stateAtom = atom<{ catalog?: Catalog; loading: boolean }>({ loading: true });
const isRefreshedAtom = atom(false);

const catalogAtom = atom(
  (get) => get(stateAtom),
  async (get, set) => {
    // A failure keeps the catalog already held, so a refresh without a network does not empty the
    // grid.
    const read = (asking: Promise<Catalog>) =>
      asking.then(
        (catalog) => set(stateAtom, { catalog, loading: false }),
        () => set(stateAtom, (state) => ({ ...state, loading: false })),
      );
    // Awaited before the refresh begins, so the older copy cannot arrive late and overwrite the
    // newer one.
    await read(desktopApi().getCatalog());
    if (get(isRefreshedAtom)) return;
    // Set before the answer is awaited, so a browser mounted meanwhile does not ask again. It
    // stays set after a failed refresh as well.
    set(isRefreshedAtom, true);
    await read(desktopApi().refreshCatalog());
  },
);
// Runs when the atom gains its first subscriber, and again if all have left and one returns. The
// local read is then repeated, the refresh is not.
catalogAtom.onMount = (load) => void load();

/** What is at hand comes at once; the network is asked once for each window. */
export const useCatalog = () => useAtomValue(catalogAtom);

export interface CatalogBrowserProps extends CatalogAdd {
  domain: CatalogDomain;
  onOpenDetails?: (entry: AnyCatalogEntry) => void;
  onClose?: () => void;
  /** Entries never lock: two accounts with one service are ordinary. */
  allowMultiple?: boolean;
  addCustomSlot?: ReactNode;
  /** Keeps the categories on one line. */
  compact?: boolean;
  /** For a host that has its own. */
  hideHeader?: boolean;
  beforeGrid?: ReactNode;
}

/**
 * Has a key for each domain that the header can be asked to name.
 */
const TITLE_KEYS = {
  skills: 'catalog.browser.skillsTitle',
  tools: 'catalog.browser.toolsTitle',
  automations: 'catalog.browser.automationsTitle',
  flows: 'catalog.browser.flowsTitle',
};
/**
 * Undefined stands for no restriction. The initial filter has no trigger, so the first chip is
 * active from the start.
 */
const TRIGGERS = [
  [undefined, 'common.all'],
  ['scheduled', 'sidebar.scheduled'],
  ['event', 'sidebar.eventBased'],
] as const;

interface FiltersProps extends Pick<CatalogBrowserProps, 'domain' | 'compact'> {
  entries: AnyCatalogEntry[];
  filter: CatalogFilter;
  /**
   * Takes just the changed fields. An explicit undefined counts as a change: { category: undefined
   * } overwrites the chosen category when merged.
   */
  onChange: (change: Partial<CatalogFilter>) => void;
}

function Filters({ domain, compact, entries, filter, onChange }: FiltersProps) {
  const { t } = useTranslation();
  // Taken from the unfiltered entries, so the chips do not vanish while the user searches.
  // Duplicates fall together in order of first appearance, and a single category draws no row.
  const categories = [...new Set(entries.map(({ category }) => category))];
  const row = cn('flex shrink-0 gap-1.5 px-4 pt-3', compact ? 'overflow-x-auto' : 'flex-wrap');
  return (
    <>
      <ListSearchField
        value={filter.search}
        placeholder={t('catalog.browser.searchPlaceholder')}
        closeLabel={t('common.clear')}
        onChange={(search) => onChange({ search })}
        onClose={() => onChange({ search: '' })}
      />
      {domain === 'automations' && (
        <div className={row}>
          {TRIGGERS.map(([trigger, labelKey]) => (
            <FilterChip key={labelKey} active={filter.trigger === trigger} onClick={() => onChange({ trigger })}>
              {t(labelKey)}
            </FilterChip>
          ))}
        </div>
      )}
      {categories.length > 1 && (
        <div className={cn(row, 'pb-2')}>
          {[undefined, ...categories].map((category) => (
            <FilterChip
              key={category ?? ''}
              active={filter.category === category}
              onClick={() => onChange({ category })}
            >
              {category ? categoryName(category) : t('common.all')}
            </FilterChip>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * Without onClear there is no filter to lift, and the button is left out.
 */
function NoMatches({ onClear }: { onClear?: () => void }) {
  const { t } = useTranslation();
  return (
    <EntityListEmptyScreen icon={<SearchX />} title={t('catalog.browser.noMatches')}>
      {onClear && (
        <Button variant="outline" size="sm" onClick={onClear}>
          {t('catalog.browser.clearFilters')}
        </Button>
      )}
    </EntityListEmptyScreen>
  );
}

/** An added entry shows as such at once, and also when it was given another name. */
function useUsage({ domain, existingKeys, onAdd }: CatalogBrowserProps) {
  // Keys added here that the workspace has not listed yet.
  const [addedKeys, setAddedKeys] = useState<string[]>([]);
  // An entry that the workspace lists by now may be deleted there, and is then to be had again.
  const unlisted = addedKeys.filter((key) => !existingKeys.has(key));
  // Sets state while rendering, which React answers by rendering again at once. The test on length
  // ends this: with "writer" both added and listed, 0 < 1 drops it, and the next pass compares 0
  // with 0.
  if (unlisted.length < addedKeys.length) setAddedKeys(unlisted);
  const add: CatalogAdd['onAdd'] = async (entry, ...typed) => {
    const isAdded = await onAdd(entry, ...typed);
    // Notes the key of the entry, not the typed name, which is why a renamed entry is still
    // recognised. The updater form keeps keys from adds that overlap.
    if (isAdded) setAddedKeys((keys) => [...keys, entryKey(entry)]);
    return isAdded;
  };
  // A tool also counts as in use when its provider's key is listed, even if this very entry was
  // not the one added. Entries without a provider are judged by their key alone.
  const isInUse = (entry: AnyCatalogEntry) =>
    [entryKey(entry), asTool(domain, entry)?.provider].some(
      (key) => key && (existingKeys.has(key) || addedKeys.includes(key)),
    );
  return { add, isInUse };
}

export function CatalogBrowser(props: CatalogBrowserProps) {
  const { domain, onOpenDetails, onClose, allowMultiple, addCustomSlot } = props;
  const { t } = useTranslation();
  const { catalog, loading } = useCatalog();
  const { add, isInUse } = useUsage(props);
  const [filter, setFilter] = useState<CatalogFilter>({ search: '' });
  // Setting this mounts the dialog and clearing it unmounts it, so each pick starts with fresh
  // fields.
  const [picked, setPicked] = useState<AnyCatalogEntry>();
  // Empty both before the first load and when the catalog lacks this domain.
  const entries = catalog?.[domain] ?? [];
  // Being in use marks a card, and locks it too unless several are allowed.
  const cards = filterEntries(entries, filter).map((entry) => (
    <CatalogGridCard
      key={entryKey(entry)}
      domain={domain}
      entry={entry}
      isInUse={isInUse(entry)}
      isLocked={isInUse(entry) && !allowMultiple}
      onPick={() => setPicked(entry)}
      onOpen={onOpenDetails && (() => onOpenDetails(entry))}
    />
  ));
  // Clears search and category but keeps the trigger. With a trigger alone there is nothing to
  // clear, so no button is offered.
  const clear = filter.search || filter.category ? () => setFilter({ search: '', trigger: filter.trigger }) : undefined;
  const close = onClose && <IconButton icon={<X />} label={t('common.close')} onClick={onClose} />;
  return (
    <div className="flex h-full min-h-0 flex-col">
      {!props.hideHeader && <PanelHeader title={t(TITLE_KEYS[domain])} actions={close} />}
      <Filters
        {...props}
        entries={entries}
        filter={filter}
        onChange={(change) => setFilter({ ...filter, ...change })}
      />
      <div className="min-h-0 flex-1 overflow-y-auto p-4 pt-2">
        {props.beforeGrid}
        {loading && <LoadingIndicator className="py-10" />}
        {!loading && cards.length === 0 && !addCustomSlot && <NoMatches onClear={clear} />}
        <div className="grid grid-cols-[repeat(auto-fill,minmax(210px,1fr))] gap-3">
          {!loading && addCustomSlot}
          {cards}
        </div>
      </div>
      {picked && <AddEntryDialog domain={domain} entry={picked} onAdd={add} onClose={() => setPicked(undefined)} />}
    </div>
  );
}
