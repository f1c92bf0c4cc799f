/*
 * Draws sample sessions, sources and skills in the app's real EntityRow and EntityList, so that
 * each state can be seen without app data. The fixed previews go through SampleList, which works
 * out selection and multi-select marks from an item's position in the items it was given. The
 * interactive preview leaves filtering, keyboard moves and selection to useEntityListInteractions
 * and holds only the search text and a short-lived notice itself. Both ways turn a sample into row
 * props with slotsOf and key it with getId.
 */
import { Database, Search, Zap } from 'lucide-react';
import { useEffect, useState } from 'react';
import { EntityListEmptyScreen } from '../../../components/ui/entity/entity-list-empty.tsx';
import { EntityList, type EntityListProps } from '../../../components/ui/entity/entity-list.tsx';
import { EntityRow } from '../../../components/ui/entity/entity-row.tsx';
import { Input } from '../../../components/ui/input.tsx';
import { useEntityListInteractions } from '../../../hooks/use-entity-list-interactions.ts';
import { ListFrame } from '../frames.tsx';
import {
  getId,
  Line,
  MOCK_MENU,
  MockAvatar,
  sampleSessions,
  sampleSkills,
  sampleSources,
  slotsOf,
  TypeBadge,
  type Sample,
  type SourceType,
} from './sample-rows.tsx';

/**
 * The order here is the order of the unfiltered interactive list: 4 sessions, then 5 sources, then
 * 4 skills. getId must give each entry its own id, as the id is what the list and the hook are
 * handed to tell the items apart.
 */
export const ALL_SAMPLES: Sample[] = [...sampleSessions, ...sampleSources, ...sampleSkills];

/**
 * The items are the same objects as in the sample arrays, not copies. SampleList finds a row's
 * index by object identity, so cloning them here would break selection in the grouped view.
 */
const GROUPS = [
  { key: 'sessions', label: 'Sessions', items: sampleSessions.slice(0, 2) },
  { key: 'sources', label: 'Sources', items: sampleSources.slice(0, 2) },
  { key: 'skills', label: 'Skills', items: sampleSkills.slice(0, 2) },
];
/**
 * Flattened from GROUPS so that the grouped and the flat view share one numbering: sessions are 0
 * and 1, sources 2 and 3, skills 4 and 5. A selectedIndex of 3 is therefore Calendar in both.
 */
const MIXED = GROUPS.flatMap<Sample>(({ items }) => items);
const NOTICE_MS = 1500;
const renderMenu = () => MOCK_MENU;

/**
 * The first four switches decide whether a slot of the row is filled. The other three are props of
 * EntityRow and reach it unchanged.
 */
type RowSwitch =
  | 'showIcon'
  | 'showBadges'
  | 'showTrailing'
  | 'showMenu'
  | 'isSelected'
  | 'isInMultiSelect'
  | 'showSeparator';

/**
 * Takes out the switches that EntityRow is not given and passes the rest on through row. A slot
 * that is switched off is left out of the props altogether: spreading false adds nothing, so the
 * row sees no key at all instead of an empty value.
 */
export function EntityRowPreview(props: Record<RowSwitch, boolean> & { title: string; subtitle: string }) {
  const { showIcon, showBadges, showTrailing, showMenu, subtitle, ...row } = props;
  const icon = (
    <MockAvatar label="Entity">
      <Zap className="text-accent" />
    </MockAvatar>
  );
  // This fragment is truthy even when it draws nothing, so the row below tests showBadges and
  // subtitle before it passes the slot on.
  const badges = (
    <>
      {showBadges && <TypeBadge type="mcp" />}
      <Line>{subtitle}</Line>
    </>
  );
  return (
    <div className="border-line-strong w-80 rounded-lg border py-2">
      <EntityRow
        {...row}
        {...(showIcon && { icon })}
        {...((showBadges || subtitle !== '') && { badges })}
        {...(showTrailing && { titleTrailing: '3m' })}
        {...(showMenu && { menuContent: MOCK_MENU })}
      />
    </div>
  );
}

interface SampleListProps extends Pick<EntityListProps<Sample>, 'groups' | 'emptyState'> {
  items: Sample[];
  /**
   * Counts from 0 within items, whatever the grouping. A value that is no index of items, such as
   * -1, selects no row.
   */
  selectedIndex: number;
  /**
   * Marks this many rows from the top as multi-selected, so 2 marks the indexes 0 and 1.
   */
  markedCount?: number;
  isShort?: boolean;
}

/**
 * Everything that is not taken out here, which is items, groups and emptyState, goes straight to
 * EntityList.
 */
function SampleList({ selectedIndex, markedCount = 0, isShort, ...list }: SampleListProps) {
  const renderItem = (item: Sample, _: number, isFirst: boolean) => {
    // The position is looked up in items, and the callback's own index is ignored, so the
    // numbering runs on across groups. Whatever groups holds must also be in items: for a stranger
    // indexOf gives -1, which is below a markedCount of 0 and would mark the row.
    const index = list.items.indexOf(item);
    return (
      <EntityRow
        {...slotsOf(item, isShort)}
        hasMenu
        showSeparator={!isFirst}
        isSelected={index === selectedIndex}
        isInMultiSelect={index < markedCount}
      />
    );
  };
  return (
    <ListFrame>
      <EntityList {...list} getKey={getId} renderMenu={renderMenu} renderItem={renderItem} />
    </ListFrame>
  );
}

export const SessionEntityListPreview = (props: { selectedIndex: number; showMultiSelect: boolean }) => (
  <SampleList items={sampleSessions} selectedIndex={props.selectedIndex} markedCount={props.showMultiSelect ? 2 : 0} />
);

/**
 * The selected index counts within the filtered list. With 'all', index 1 is Calendar; with 'mcp'
 * only Tickets and Warehouse are left, and index 1 is Warehouse.
 */
export const SourceEntityListPreview = (props: { selectedIndex: number; typeFilter: SourceType | 'all' }) => (
  <SampleList
    items={sampleSources.filter(({ type }) => props.typeFilter === 'all' || type === props.typeFilter)}
    selectedIndex={props.selectedIndex}
    emptyState={
      <EntityListEmptyScreen
        icon={<Database />}
        title="No sources configured"
        description="Sources connect your agent to external data."
      />
    }
  />
);

export const SkillEntityListPreview = (props: { selectedIndex: number }) => (
  <SampleList items={sampleSkills} {...props} />
);

/**
 * showEmpty wins over showGroups: the groups are dropped as well, since GROUPS would still bring
 * its six rows along with an empty items.
 */
export const MixedEntityListPreview = (props: { showGroups: boolean; selectedIndex: number; showEmpty: boolean }) => (
  <SampleList
    isShort
    items={props.showEmpty ? [] : MIXED}
    groups={props.showGroups && !props.showEmpty ? GROUPS : undefined}
    selectedIndex={props.selectedIndex}
    emptyState={
      <EntityListEmptyScreen
        icon={<Database />}
        title="Nothing here yet"
        description="Add sessions, sources, or skills to get started."
      />
    }
  />
);

/**
 * Looks for the query anywhere in the stored name, ignoring case, so 'RE' finds both 'Review the
 * pricing page' and 'Write release notes'. An empty query matches every sample.
 */
const matches = ({ name }: Sample, query: string) => name.toLowerCase().includes(query.toLowerCase());

/**
 * Returns the current notice and a function that sets it. The notice clears itself after
 * NOTICE_MS, and the cleanup stops the running timer whenever a newer notice arrives or the
 * component unmounts. Activations at 0 ms and 1000 ms thus keep a notice up until 2500 ms, not
 * 1500.
 */
function useNotice() {
  const [notice, setNotice] = useState<{ name: string }>();
  useEffect(() => {
    const timer = notice && setTimeout(() => setNotice(undefined), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [notice]);
  // A fresh object each time makes the effect run again even when the same item is activated
  // twice. With the bare name as state, the second activation would change nothing and the first
  // timer would run on.
  return [notice, ({ name }: Sample) => setNotice({ name })] as const;
}

export function InteractiveEntityListPreview(
  props: Record<'enableSearch' | 'enableMultiSelect' | 'enableKeyboard', boolean>,
) {
  const { enableSearch, enableMultiSelect, enableKeyboard } = props;
  const [query, setQuery] = useState('');
  const [notice, onActivate] = useNotice();
  // The hook gets all samples and hands back the ones to show, so the count and the list below
  // both use its items. Turning search off passes undefined in place of the filter but keeps
  // query, so the old text returns when search is turned on again.
  const { items, listProps, getRowProps, searchInputProps, selection } = useEntityListInteractions({
    items: ALL_SAMPLES,
    getId,
    keyboard: { enabled: enableKeyboard, onActivate, virtualFocus: enableSearch && query !== '' },
    multiSelect: enableMultiSelect,
    search: enableSearch ? { query, fn: matches } : undefined,
  });
  // value and onChange come after the hook's props and so win over them, which keeps query the
  // single source of the text that is both shown and searched for.
  const searchBox = (
    <div className="flex items-center gap-2 p-2 pl-4">
      <Search className="text-faint size-4 shrink-0" />
      <Input
        {...searchInputProps}
        placeholder="Search entities..."
        value={query}
        onChange={({ target }) => setQuery(target.value)}
      />
    </div>
  );
  return (
    <div className="text-faint flex w-85 flex-col gap-1 text-sm">
      <p role="status" className="flex gap-1.5">
        {items.length} items
        {selection.isMultiSelectActive && (
          <>
            <span>|</span>
            <span className="text-accent-ink">{selection.selectedIds.size} selected</span>
            <button type="button" className="underline" onClick={selection.clear}>
              Clear
            </button>
          </>
        )}
        {notice && (
          <span className="text-success-ink truncate transition-opacity starting:opacity-0">
            | Activated: {notice.name}
          </span>
        )}
      </p>
      <div className="border-line-strong text-foreground flex h-130 flex-col overflow-hidden rounded-lg border text-base">
        <EntityList
          {...listProps}
          items={items}
          getKey={getId}
          header={enableSearch && searchBox}
          renderMenu={renderMenu}
          renderItem={(item, index, isFirst) => (
            <EntityRow {...slotsOf(item, true)} {...getRowProps(item, index)} hasMenu showSeparator={!isFirst} />
          )}
          emptyState={
            <EntityListEmptyScreen icon={<Search />} title="No results" description="Try a different search term." />
          }
        />
      </div>
      {enableKeyboard && <p>Arrow keys to navigate, Enter to activate</p>}
      {enableMultiSelect && <p>Cmd+Click to toggle, Shift+Click to range select</p>}
      {enableSearch && <p>Type in the search box to filter</p>}
    </div>
  );
}
