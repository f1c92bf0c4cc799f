import {
  ALL_LABELS_ID,
  createLabelFilterTest,
  extractLabelId,
  getDescendantIds,
  type LabelConfig,
} from '@velto/shared/labels/tree';
import { buildViewContext, compileAllViews, evaluateViews as evaluateCompiled } from '@velto/shared/views/evaluation';
import type { ViewConfig } from '@velto/shared/views/types';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import type { SessionMeta } from '../../atoms/sessions/session-meta.ts';
import { getSessionStatus } from './display/session-state.ts';

export type FilterMode = 'include' | 'exclude';
export type FilterKind = 'statuses' | 'labels' | 'projects';
export type FilterEntries = Readonly<Record<string, FilterMode>>;
/** What the user has set on top of a view. Includes of one kind are alternatives; the kinds must all hold. */
export type ListFilters = Partial<Record<FilterKind, FilterEntries>>;

export const hasEntries = (filters: ListFilters): boolean =>
  Object.values(filters).some((entries) => Object.keys(entries).length > 0);

/** What was deleted since would hide all chats, and no menu names it any more. An empty list may still be loading. */
export function withoutDeleted(filters: ListFilters, present: Record<FilterKind, readonly { id: string }[]>) {
  const keep = (kind: FilterKind, entries: FilterEntries) => {
    const ids = new Set(present[kind].map(({ id }) => id));
    return ids.size === 0 ? entries : Object.fromEntries(Object.entries(entries).filter(([id]) => ids.has(id)));
  };
  const kinds = Object.entries(filters) as [FilterKind, FilterEntries][];
  return Object.fromEntries(kinds.map(([kind, entries]) => [kind, keep(kind, entries)])) as ListFilters;
}

export interface FilterMatchOptions {
  /** Without it a label stands for itself alone, not for its descendants. */
  labelConfigs?: LabelConfig[];
  /** Without it a saved view shows all sessions. */
  evaluateViews?: (session: SessionMeta) => readonly { id: string }[];
  filters?: ListFilters;
  /** The project that the list is narrowed to. */
  projectId?: string | null;
}

/** Tells which of the saved views a session is in. */
export function createViewEvaluator(views: ViewConfig[]) {
  const compiled = compileAllViews(views);
  return (meta: SessionMeta) => (compiled.length === 0 ? [] : evaluateCompiled(buildViewContext(meta), compiled));
}

type Test = (session: SessionMeta) => boolean;

const ALWAYS: Test = () => true;

const labelsOf = ({ labels = [] }: SessionMeta) => labels.map(extractLabelId);
const both =
  (first: Test, second: Test): Test =>
  (session) =>
    first(session) && second(session);
const withDescendants = (id: string, tree: LabelConfig[] = []) => [id, ...getDescendantIds(tree, id)];

function entriesTest(
  entries: FilterEntries = {},
  idsOf: (session: SessionMeta) => string[],
  widen = (id: string) => [id],
): Test {
  const listed = (mode: FilterMode) =>
    new Set(Object.keys(entries).flatMap((id) => (entries[id] === mode ? widen(id) : [])));
  const [included, excluded] = [listed('include'), listed('exclude')];
  if (included.size + excluded.size === 0) return ALWAYS;
  return (session) => {
    const ids = idsOf(session);
    return (included.size === 0 || ids.some((id) => included.has(id))) && !ids.some((id) => excluded.has(id));
  };
}

function viewTest(filter: SessionFilter, { labelConfigs, evaluateViews }: FilterMatchOptions): Test {
  switch (filter.kind) {
    case 'flagged':
      return ({ isFlagged }) => isFlagged === true;
    case 'state':
      return (session) => getSessionStatus(session) === filter.stateId;
    case 'label':
      return createLabelFilterTest({ labelId: filter.labelId }, labelConfigs ?? []);
    case 'view':
      return (session) => evaluateViews?.(session).some(({ id }) => [id, '__all__'].includes(filter.viewId)) ?? true;
    default:
      return ALWAYS;
  }
}

/** Whether a session fits a view and the user's filters, archived or not. Build it once for a whole list. */
export function createSessionTest(filter: SessionFilter, options: FilterMatchOptions = {}): Test {
  const { filters = {}, labelConfigs } = options;
  const tests = [
    entriesTest(filters.statuses, (session) => [getSessionStatus(session)]),
    entriesTest(filters.labels, labelsOf, (id) => withDescendants(id, labelConfigs)),
    entriesTest(filters.projects, ({ projectId }) => (projectId ? [projectId] : [])),
    viewTest(filter, options),
    options.projectId ? (session: SessionMeta) => session.projectId === options.projectId : ALWAYS,
  ];
  // Joined ahead, without those that refuse nothing: the result is asked for each of ten thousand chats.
  return tests.filter((test) => test !== ALWAYS).reduce(both, (session) => !session.hidden);
}

/** The sessions that a view lists: archived ones in the archive, the others everywhere else. */
export function createSessionMatcher(filter: SessionFilter, options?: FilterMatchOptions): Test {
  const fits = createSessionTest(filter, options);
  return (session) => Boolean(session.isArchived) === (filter.kind === 'archived') && fits(session);
}

/** What the route itself filters by; the menus show it and don't let it be changed. */
export function getPinnedFilters(filter: SessionFilter) {
  return {
    pinnedStatusId: filter.kind === 'state' ? filter.stateId : null,
    pinnedLabelId: filter.kind === 'label' && filter.labelId !== ALL_LABELS_ID ? filter.labelId : null,
    pinnedFlagged: filter.kind === 'flagged',
  };
}
