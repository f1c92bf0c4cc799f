/*
 * Feeds small in-memory samples through the list components and registers each demo in `entries`.
 * Sources and skills share one row shape, so `slotsOf` can turn either kind into the icon, title
 * and badge that both `EntityRow` and `EntityPanel` take. Thin wrapper components stand between
 * the registry and the real components: they turn plain controls such as `grouped` or `empty` into
 * the richer props those need. Sorting and label edits live in component state, while the sample
 * rows, the menu and the selection are created once per module load and shared.
 */
import type { LabelConfig } from '@velto/shared/labels/types';
import { StyledDropdownMenuItem } from '@velto/ui';
import { Plug, Zap } from 'lucide-react';
import { useState } from 'react';
import { createEntitySelection } from '../../atoms/entity-selection.ts';
import { SessionItem } from '../../components/app-shell/session-list/rows/SessionItem.tsx';
import { SessionSearchHeader } from '../../components/app-shell/session-list/SessionSearchHeader.tsx';
import { EntityPanel } from '../../components/entities/EntityPanel.tsx';
import { LabelBadgeRow } from '../../components/entities/labels/LabelBadges.tsx';
import { EntityListBadge } from '../../components/ui/entity/entity-list-badge.tsx';
import { EntityListEmptyScreen } from '../../components/ui/entity/entity-list-empty.tsx';
import { EntityList } from '../../components/ui/entity/entity-list.tsx';
import { EntityRow } from '../../components/ui/entity/entity-row.tsx';
import { SortableList } from '../../components/ui/sortable/sortable-list.tsx';
import { entry } from '../registry/entry.ts';
import { Box, Column } from './frames.tsx';

/**
 * Curried so that `map` can call the inner function with each name. `sample('Source',
 * Plug)('Tickets')` gives id and name 'Tickets' with kind 'Source'. As the name doubles as the id,
 * names must be unique across sources and skills together, because `ALL` mixes both under one key
 * function.
 */
const sample = (kind: string, Icon: typeof Plug) => (name: string) => ({ id: name, name, kind, Icon });
const SOURCES = ['Tickets', 'Calendar', 'Notes', 'Warehouse', 'Mail'].map(sample('Source', Plug));
const SKILLS = ['Review a change', 'Write release notes', 'Sort the inbox'].map(sample('Skill', Zap));
const ALL = [...SOURCES, ...SKILLS];
/**
 * Holds the same row objects as `ALL`, in the same order: five sources, then three skills. A new
 * kind of row has to be added to both, or the flat and the grouped view would show different rows.
 */
const GROUPS = [
  { key: 'sources', label: 'Sources', items: SOURCES },
  { key: 'skills', label: 'Skills', items: SKILLS },
];
/**
 * Each id here is what an applied label string in `Labels` starts with. 'bug' has no `valueType`,
 * and the other four cover number, date, string and link.
 */
const LABELS: LabelConfig[] = [
  { id: 'bug', name: 'Bug', color: { light: '#EF4444', dark: '#F87171' } },
  { id: 'priority', name: 'Priority', color: { light: '#F59E0B', dark: '#FBBF24' }, valueType: 'number' },
  { id: 'due-date', name: 'Due Date', color: { light: '#3B82F6', dark: '#60A5FA' }, valueType: 'date' },
  { id: 'sprint', name: 'Sprint', color: { light: '#8B5CF6', dark: '#A78BFA' }, valueType: 'string' },
  { id: 'docs', name: 'Docs', color: { light: '#0EA5E9', dark: '#38BDF8' }, valueType: 'link' },
];
/**
 * The time is taken once, when the module loads, and set 300,000 ms (five minutes) back, so the
 * row's age grows for as long as the module stays loaded. Unread, flagged and processing are left
 * out because `Session` adds them from its controls.
 */
const SESSION = {
  id: 'session-1',
  workspaceId: 'workspace-1',
  name: 'Fix authentication bug in login flow',
  lastMessageAt: Date.now() - 300_000,
};

type Sample = (typeof ALL)[number];
const getId = ({ id }: Sample) => id;
/**
 * Created outside `Panel` so that each render and each remount gets the same object. Inside the
 * component, a new selection would be made on every render.
 */
const selection = createEntitySelection();
const menu = (
  <StyledDropdownMenuItem onClick={() => console.log('[Playground] Open in New Window')}>
    Open in New Window
  </StyledDropdownMenuItem>
);
/**
 * `Icon` keeps its capital when destructured because JSX reads a lower-case tag as a plain HTML
 * element.
 */
const slotsOf = ({ name, kind, Icon }: Sample) => ({
  icon: <Icon className="text-muted size-4" />,
  title: name,
  badges: <EntityListBadge colorClass="bg-accent/10 text-accent-ink">{kind}</EntityListBadge>,
});

/**
 * `items` is the full list in both modes. Only `groups` changes, and undefined is what asks for
 * the flat list. The row reported as first draws no separator, so no line appears above it.
 */
function List({ grouped }: { grouped: boolean }) {
  return (
    <EntityList
      items={ALL}
      groups={grouped ? GROUPS : undefined}
      getKey={getId}
      renderMenu={() => menu}
      renderItem={(item, _index, isFirst) => <EntityRow {...slotsOf(item)} hasMenu showSeparator={!isFirst} />}
    />
  );
}

/**
 * `mapItem` extends the shared slots with the menu, which `List` supplies separately through
 * `renderMenu`. Turning `empty` on swaps the rows for an empty array and leaves the other props
 * alone.
 */
function Panel({ empty }: { empty: boolean }) {
  return (
    <EntityPanel
      items={empty ? [] : ALL}
      getId={getId}
      mapItem={(item) => ({ ...slotsOf(item), menu })}
      selection={selection}
      onItemClick={({ name }) => console.log('[Playground] Open', name)}
      searchable
      searchPlaceholder="Search"
      emptyState={<EntityListEmptyScreen icon={<Plug />} title="No sources" description="Connect one to begin." />}
    />
  );
}

function Sortable() {
  // `SOURCES` only seeds the state. A new order replaces the state, and a remount starts again
  // from the original order.
  const [items, setItems] = useState(SOURCES);
  return <SortableList items={items} onReorder={setItems} renderItem={(item) => <EntityRow {...slotsOf(item)} />} />;
}

function Labels() {
  // An applied label is either a bare id or `id::value`, so 'priority::3' is the label 'priority'
  // with the value 3. 'sprint' is left bare although its type is string, which covers a typed
  // label that has no value yet.
  const [applied, setApplied] = useState(['bug', 'priority::3', 'due-date::2026-01-30', 'sprint', 'docs::example.com']);
  return <LabelBadgeRow labels={LABELS} sessionLabels={applied} onLabelsChange={setApplied} />;
}

function Session(
  props: Record<'isSelected' | 'hasPendingPrompt' | 'hasUnread' | 'isFlagged' | 'isProcessing', boolean> & {
    query: string;
  },
) {
  // Whatever is not picked out by name ends up in `state` and is merged into the session: here
  // unread, flagged and processing. A new flag added to the props type would land there too unless
  // it is destructured first.
  const { isSelected, hasPendingPrompt, query, ...state } = props;
  // An empty query gives no hit at all. Any other query gives the same fixed count of 3 and the
  // same snippet, whatever was typed.
  const hit = query ? { matchCount: 3, snippet: 'The login form forgets the address' } : undefined;
  return <SessionItem session={{ ...SESSION, ...state }} {...{ isSelected, hasPendingPrompt, query, hit }} />;
}

/**
 * `onSearchChange` ignores its first argument and returns the new text under `searchQuery`, the
 * name of the control it belongs to, so the two names have to stay the same.
 */
export const entries = [
  entry(EntityRow, {
    id: 'entity-row',
    name: 'EntityRow',
    category: 'Entity Lists',
    description: 'One row with its slots and its menu.',
    wrapper: Column,
    controls: { title: 'Tickets', isSelected: false, isInMultiSelect: false },
    sample: {
      icon: <Plug className="size-4" />,
      subtitle: 'Reads and files tickets',
      titleTrailing: '2h',
      menuContent: menu,
    },
  }),
  entry(List, {
    id: 'entity-list',
    name: 'EntityList',
    category: 'Entity Lists',
    description: 'Rows, flat or in sections.',
    wrapper: Box,
    controls: { grouped: true },
  }),
  entry(Panel, {
    id: 'entity-panel',
    name: 'EntityPanel',
    category: 'Entity Lists',
    description: 'Search, keyboard and selection of many.',
    wrapper: Box,
    controls: { empty: false },
  }),
  entry(Sortable, {
    id: 'sortable-list',
    name: 'SortableList',
    category: 'Entity Lists',
    description: 'Drag a row, or lift it with Space.',
    wrapper: Column,
  }),
  entry(Labels, {
    id: 'label-badge-row-standalone',
    name: 'LabelBadgeRow',
    category: 'Chat Inputs',
    description: 'Labels with a value of each type.',
  }),
  entry(Session, {
    id: 'session-item',
    name: 'SessionItem',
    category: 'Session List',
    description: 'A chat row in its states.',
    wrapper: Column,
    controls: {
      isSelected: false,
      hasPendingPrompt: false,
      hasUnread: true,
      isFlagged: true,
      isProcessing: false,
      query: '',
    },
    variants: { 'Search hit': { query: 'login' }, Waiting: { hasPendingPrompt: true, isProcessing: true } },
  }),
  entry(SessionSearchHeader, {
    id: 'session-search-header',
    name: 'SessionSearchHeader',
    category: 'Session List',
    description: 'The search field and how the search is doing.',
    wrapper: Column,
    controls: { searchQuery: 'login', isSearching: false, isUnavailable: false, resultCount: 12 },
    events: { onSearchChange: (_, searchQuery) => ({ searchQuery }), onSearchClose: 'log' },
    variants: { Searching: { isSearching: true }, Unavailable: { isUnavailable: true }, Many: { resultCount: 400 } },
  }),
];
