/*
 * Turns the stored filters of the current view into choices that a menu can draw and change.
 * Statuses, labels and projects come from their own sources, are matched with the stored entries,
 * and each gets a setter that writes back to the workspace's atom. A write changes the atom, which
 * renders the hook again and rebuilds the choices, so the choices hold no state of their own.
 */
import { flattenLabels } from '@velto/shared/labels/tree';
import type { LabelConfig } from '@velto/shared/labels/types';
import { useAtom } from 'jotai';
import { FolderKanban } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { getSessionFilterKey, type SessionFilter } from '../../../../shared/navigation-state.ts';
import { viewFiltersAtomFamily } from '../../../atoms/sessions/session-list.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import {
  getPinnedFilters,
  hasEntries,
  withoutDeleted,
  type FilterKind,
  type FilterMode,
  type ListFilters,
} from '../../../lib/sessions/session-filter.ts';
import { rankByPath } from '../../../lib/text/rank-by-path.ts';
import { useSessionPlaces } from '../../chat/session-menu/use-session-places.ts';
import { LabelIcon } from '../../entities/labels/LabelIcon.tsx';
import { StatusMark, useSessionStatuses, useStatusLabel } from '../../entities/statuses/session-status.tsx';

/** A status, label or project that the list can be filtered by. */
export interface FilterChoice {
  key: string;
  icon: ReactNode;
  name: string;
  /** The names of a label's ancestors. */
  parents: string[];
  children: FilterChoice[];
  mode?: FilterMode;
  /** The view itself filters by it. */
  isPinned: boolean;
  /** Without a mode the entry is removed. */
  set: (mode?: FilterMode) => void;
}

/**
 * One constant object, so that a view without filters passes the same reference to the memo on
 * every render.
 */
const NO_FILTERS: ListFilters = {};

/**
 * Depth first, with each parent directly before its descendants.
 */
const flatten = (choices: FilterChoice[]): FilterChoice[] =>
  choices.flatMap((choice) => [choice, ...flatten(choice.children)]);

export const searchChoices = (choices: FilterChoice[], text: string) =>
  rankByPath(choices, text, ({ parents, name }) => [...parents, name]);

/** Each view of each workspace keeps its own filters. */
export function useListFilters(filter: SessionFilter) {
  const { activeWorkspaceId, labels: labelTree } = useAppShellContext();
  const [byView, setByView] = useAtom(viewFiltersAtomFamily(activeWorkspaceId));
  const viewKey = getSessionFilterKey(filter);
  const stored = byView[viewKey] ?? NO_FILTERS;
  const sessionStatuses = useSessionStatuses();
  const { projects } = useSessionPlaces();
  // Entries whose status, label or project is gone are left out of the result, while the atom
  // keeps them. The label tree is flattened first so that nested labels count as existing.
  const filters = useMemo(() => {
    const [statuses, labels] = [sessionStatuses, flattenLabels(labelTree)];
    return withoutDeleted(stored, { statuses, labels, projects });
  }, [stored, sessionStatuses, labelTree, projects]);
  const { pinnedStatusId, pinnedLabelId, pinnedFlagged } = getPinnedFilters(filter);
  const pinned = { statuses: pinnedStatusId, labels: pinnedLabelId, projects: null };

  const setEntry = (kind: FilterKind, id: string, mode?: FilterMode) =>
    setByView((all) => {
      // Takes the old entry out before adding the new one. From {a: include, b: exclude}, setting
      // a to exclude gives {b: exclude, a: exclude}, and setting it without a mode gives {b:
      // exclude}.
      const { [id]: _old, ...others } = all[viewKey]?.[kind] ?? {};
      return { ...all, [viewKey]: { ...all[viewKey], [kind]: mode ? { ...others, [id]: mode } : others } };
    });
  const choice = (kind: FilterKind, id: string, name: string, icon: ReactNode): FilterChoice => {
    const isPinned = pinned[kind] === id;
    // The map holds own entries alone, so an id such as "constructor" finds nothing inherited from
    // Object.
    const mode = isPinned ? undefined : new Map(Object.entries(filters[kind] ?? {})).get(id);
    return {
      key: `${kind}:${id}`,
      name,
      icon,
      parents: [],
      children: [],
      mode,
      isPinned,
      set: (next) => setEntry(kind, id, next),
    };
  };
  const labelChoice = (label: LabelConfig, parents: string[]): FilterChoice => {
    // Passes the path down: under Work, then Client, the label Acme gets the parents Work and
    // Client.
    const children = (label.children ?? []).map((child) => labelChoice(child, [...parents, label.name]));
    const icon = <LabelIcon label={label} size="lg" hasChildren={children.length > 0} className="mx-0.5" />;
    return { ...choice('labels', label.id, label.name, icon), parents, children };
  };

  const labelOf = useStatusLabel();
  const labels = labelTree.map((label) => labelChoice(label, []));
  return {
    filters,
    pinnedFlagged,
    isFiltering: hasEntries(filters),
    // Drops this view's record and keeps those of other views. Pinned filters stay, as they come
    // from the view and not from the atom.
    clear: () => setByView(({ [viewKey]: _cleared, ...others }) => others),
    statuses: sessionStatuses.map((status) =>
      choice('statuses', status.id, labelOf(status), <StatusMark status={status} />),
    ),
    labels,
    flatLabels: flatten(labels),
    projects: projects.map(({ id, name }) => choice('projects', id, name, <FolderKanban />)),
  };
}

export type Filtering = ReturnType<typeof useListFilters>;
