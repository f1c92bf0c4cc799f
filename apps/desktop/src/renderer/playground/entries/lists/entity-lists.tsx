/*
 * Registers the entity list demos, from a single row up to a searchable panel. Most of the
 * components come from `list-previews.tsx`; this module adds the controls, variants and notes that
 * drive them. Only `Panel` and `Sortable` are defined here, and both build their rows with the
 * shared `slotsOf` and `getId`, so a sample looks the same in either. `Panel` gets a selection
 * that lives for the whole module, whereas `Sortable` keeps its order in component state and loses
 * it on unmount.
 */
import { Plug } from 'lucide-react';
import { useState } from 'react';
import { createEntitySelection } from '../../../atoms/entities/entity-selection.ts';
import { EntityPanel } from '../../../components/entities/EntityPanel.tsx';
import { EntityListEmptyScreen } from '../../../components/ui/entity/entity-list-empty.tsx';
import { EntityRow } from '../../../components/ui/entity/entity-row.tsx';
import { SortableList } from '../../../components/ui/sortable/sortable-list.tsx';
import { entry } from '../../registry/entry.ts';
import { Column, ListFrame } from '../frames.tsx';
import { log } from '../log.ts';
import * as previews from './list-previews.tsx';
import { getId, MOCK_MENU, sampleSources, slotsOf } from './sample-rows.tsx';

/**
 * The shorthand `category` in each of the entries below reads this, so changing the text moves
 * them all together and the group cannot split over a typing slip.
 */
const category = 'Entity Lists';
/**
 * Made once for the module, so re-rendering or reopening the panel passes the same selection
 * object. Calling `createEntitySelection` inside `Panel` would hand over a new one on every
 * render.
 */
const selection = createEntitySelection();
/**
 * Describes a control for picking a row by index. -1 is the lowest value and stands for no
 * selection, which is also the default. `max` is the last index, not the number of rows:
 * `indexUpTo(3, 0)` gives value 0 and a range of -1 to 3, enough for four rows with the first one
 * selected. Passing a row count instead would allow one step past the end.
 */
const indexUpTo = (max: number, value = -1) => ({ value, min: -1, max, step: 1 });

/**
 * `mapItem` adds the menu to the shared slots, since `slotsOf` is also used by `Sortable`, whose
 * rows are drawn without one. With `empty` on, the panel gets no rows but keeps its search field
 * settings and selection, so the empty state can be seen in the same setting as the full list.
 */
const Panel = ({ empty }: { empty: boolean }) => (
  <EntityPanel
    items={empty ? [] : previews.ALL_SAMPLES}
    getId={getId}
    mapItem={(item) => ({ ...slotsOf(item), menu: MOCK_MENU })}
    selection={selection}
    onItemClick={({ name }) => log('Open')(name)}
    searchable
    searchPlaceholder="Search"
    emptyState={<EntityListEmptyScreen icon={<Plug />} title="No sources" description="Connect one to begin." />}
  />
);

function Sortable() {
  // The initialiser is passed as a function, so the copies are made on the first render only. Each
  // copy gets an `id` from `getId`, because `SortableList` is given no key function, unlike
  // `EntityPanel`. Spreading into new objects leaves the shared samples without the extra field,
  // and a remount starts again from their original order.
  const [items, setItems] = useState(() => sampleSources.map((source) => ({ ...source, id: getId(source) })));
  // `setItems` serves directly as the reorder handler, so the list must report the complete new
  // array and not just the row that moved.
  return <SortableList items={items} onReorder={setItems} renderItem={(item) => <EntityRow {...slotsOf(item)} />} />;
}

/**
 * A variant names only the values that differ from the controls, so an empty one such as
 * 'Source-like' or 'Full Interactive' shows the defaults; changing a default therefore changes
 * those variants as well. In the mixed list the index runs across all the sections, so 2 is the
 * third item overall and does not restart in each group. The type filter maps a shown name to the
 * value passed on, for example 'MCP' to 'mcp'. `Panel` is wrapped in `ListFrame` for a bounded
 * height, while the sortable rows only need the width that `Column` gives.
 */
export const entries = [
  entry(previews.EntityRowPreview, {
    id: 'entity-row',
    name: 'EntityRow',
    category,
    description: 'Base row primitive with icon, title, badges, trailing, and menu slots',
    controls: {
      title: { value: 'Sample Entity', placeholder: 'Entity name...' },
      subtitle: { value: 'A short description', placeholder: 'Description...' },
      showIcon: true,
      showBadges: true,
      showTrailing: false,
      showMenu: true,
      isSelected: false,
      isInMultiSelect: false,
      showSeparator: false,
    },
    variants: {
      Minimal: { showIcon: false, showBadges: false, showMenu: false },
      'Source-like': {},
      'Session-like': { showTrailing: true },
      Selected: { isSelected: true },
      'Multi-select': { isInMultiSelect: true },
    },
    notes: {
      title: 'Title text',
      subtitle: 'Subtitle/description text',
      showIcon: 'Show left icon',
      showBadges: 'Show badge row (overrides subtitle)',
      showTrailing: 'Show trailing timestamp',
      showMenu: 'Show more menu on hover',
      isSelected: 'Selected state',
      isInMultiSelect: 'Multi-select state (accent bar)',
      showSeparator: 'Show separator above',
      Minimal: 'Title only — no icon, badges, or menu',
      'Source-like': 'Icon + type badge + description',
      'Session-like': 'Icon + badges + trailing timestamp',
      Selected: 'Selected state with tinted background',
      'Multi-select': 'Multi-select state with left accent bar',
    },
  }),
  entry(previews.SessionEntityListPreview, {
    id: 'entity-list-sessions',
    name: 'Session List',
    category,
    description: 'Session items composed with EntityRow — status icon, badges, timestamps',
    controls: { selectedIndex: indexUpTo(3, 0), showMultiSelect: false },
    variants: { Default: {}, 'Multi-select': { showMultiSelect: true }, 'No Selection': { selectedIndex: -1 } },
    notes: {
      selectedIndex: 'Selected session index',
      showMultiSelect: 'Show multi-select on first two items',
      Default: 'First session selected',
      'Multi-select': 'Two sessions in multi-select',
      'No Selection': 'No session selected',
    },
  }),
  entry(previews.SourceEntityListPreview, {
    id: 'entity-list-sources',
    name: 'Source List',
    category,
    description: 'Source items composed with EntityRow — type badge, status badge, tagline',
    controls: {
      selectedIndex: indexUpTo(4),
      typeFilter: { options: { All: 'all', MCP: 'mcp', API: 'api', Local: 'local' } },
    },
    variants: { 'All Sources': {}, 'MCP Only': { typeFilter: 'mcp' }, 'With Selection': { selectedIndex: 0 } },
    notes: {
      selectedIndex: 'Selected source index (-1 for none)',
      typeFilter: 'Filter by source type',
      'All Sources': 'All source types shown',
      'MCP Only': 'Filtered to MCP sources',
      'With Selection': 'First source selected',
    },
  }),
  entry(previews.SkillEntityListPreview, {
    id: 'entity-list-skills',
    name: 'Skill List',
    category,
    description: 'Skill items composed with EntityRow — emoji icon, description',
    controls: { selectedIndex: indexUpTo(3) },
    variants: { Default: {}, 'With Selection': { selectedIndex: 0 } },
    notes: {
      selectedIndex: 'Selected skill index (-1 for none)',
      Default: 'No selection',
      'With Selection': 'First skill selected',
    },
  }),
  entry(previews.MixedEntityListPreview, {
    id: 'entity-list-mixed',
    name: 'Mixed Entity List',
    category,
    description: 'All entity types in one list, demonstrating grouped sections',
    controls: { showGroups: true, selectedIndex: indexUpTo(5), showEmpty: false },
    variants: {
      Grouped: {},
      'Flat List': { showGroups: false },
      'Empty State': { showEmpty: true },
      'With Selection': { selectedIndex: 2 },
    },
    notes: {
      showGroups: 'Group by entity type',
      selectedIndex: 'Selected item index (flat, -1 for none)',
      showEmpty: 'Show empty state',
      Grouped: 'Items grouped by Sessions, Sources, Skills',
      'Flat List': 'All items in a single flat list',
      'Empty State': 'No items — shows empty placeholder',
      'With Selection': 'Third item selected in grouped view',
    },
  }),
  entry(previews.InteractiveEntityListPreview, {
    id: 'entity-list-interactive',
    name: 'Interactive Entity List',
    category,
    description: 'Full interactive demo — keyboard nav, multi-select, search filtering via useEntityListInteractions',
    controls: { enableSearch: true, enableMultiSelect: true, enableKeyboard: true },
    variants: {
      'Full Interactive': {},
      'Search Only': { enableMultiSelect: false, enableKeyboard: false },
      'Keyboard Only': { enableSearch: false, enableMultiSelect: false },
      'Multi-select Only': { enableSearch: false, enableKeyboard: false },
    },
    notes: {
      enableSearch: 'Enable search filtering',
      enableMultiSelect: 'Enable Cmd+Click / Shift+Click multi-select',
      enableKeyboard: 'Enable arrow key navigation',
      'Full Interactive': 'All interactions enabled — search, keyboard, multi-select',
      'Search Only': 'Just search filtering, no keyboard or multi-select',
      'Keyboard Only': 'Arrow keys + Enter, no search or multi-select',
      'Multi-select Only': 'Click-based multi-select, no search or keyboard',
    },
  }),
  entry(Panel, {
    id: 'entity-panel',
    name: 'EntityPanel',
    category,
    description: 'Search, keyboard and selection of many.',
    wrapper: ListFrame,
    controls: { empty: false },
  }),
  entry(Sortable, {
    id: 'sortable-list',
    name: 'SortableList',
    category,
    description: 'Drag a row, or lift it with Space.',
    wrapper: Column,
  }),
];
