/*
 * Reads and writes the routes that name a view, and describes views and actions in one flat form.
 * `parseCompoundRoute` chooses by the first segment, and a helper reads the rest; a route with
 * segments too many or unknown gives null instead of a near match. `buildCompoundRoute` is the
 * counterpart: what it escapes, the parser must decode, so both have to change together.
 * `parseRoute` tries a view first and then an action.
 */
import { attempt } from '@velto/core/attempt';
import { COMPOUND_ROUTE_PREFIXES } from '@velto/shared/protocol/view-routes';
import {
  AUTOMATION_TYPES,
  SOURCE_TYPES,
  type AutomationFilter,
  type NavigatorType,
  type SessionFilter,
  type SourceFilter,
} from './navigation-state.ts';
import { isValidSettingsSubpage } from './settings-pages.ts';

export { COMPOUND_ROUTE_PREFIXES };

export type RouteType = 'action' | 'view';

export interface ParsedRoute {
  type: RouteType;
  name: string;
  id?: string;
  params: Record<string, string>;
}

/**
 * `details` is looser than in a navigation state. For a catalog, the runs page and a settings
 * page, `id` repeats `type`; for a flow's run it is `slug/runId`.
 */
export interface ParsedCompoundRoute {
  navigator: NavigatorType;
  sessionFilter?: SessionFilter;
  sourceFilter?: SourceFilter;
  automationFilter?: AutomationFilter;
  viewMode?: 'list' | 'board';
  details: { type: string; id: string } | null;
}

/**
 * Looks at the first segment only, so true doesn't mean that the route is valid:
 * `parseCompoundRoute` may still give null.
 */
export function isCompoundRoute(route: string): boolean {
  const first = route.split('?', 1)[0]?.split('/', 1)[0] ?? '';
  return (COMPOUND_ROUTE_PREFIXES as readonly string[]).includes(first);
}

/** A folder may bear any name, and these characters would end a route or the place that it has in an address. */
export const escapeName = (name: string): string => name.replaceAll(/[%?#&,:/]/g, encodeURIComponent);

/**
 * `decodeURIComponent` throws on a malformed escape such as a lone `%`, hence the call through
 * `attempt`. Callers decide what null means: label and view ids refuse the route, names of items
 * fall back to the raw text.
 */
function decode(text: string): string | null {
  return attempt(() => decodeURIComponent(text)) ?? null;
}

function parseSessions(segments: string[]): ParsedCompoundRoute | null {
  const [kind = '', ...rest] = segments;
  let filter: SessionFilter;
  if (kind === 'allSessions' || kind === 'flagged' || kind === 'archived') {
    filter = { kind };
  } else {
    // Taking the id out of `rest` leaves the same remainder for each kind of filter: nothing, or
    // `session` and an id.
    const raw = rest.shift();
    if (!raw) return null;
    // State ids are written unescaped by `buildSessionsRoute` and so are read as they stand; label
    // and view ids are encoded there. `label/a%2Fb/session/s1` gives the label `a/b` and the chat
    // `s1`.
    const id = kind === 'state' ? raw : decode(raw);
    if (!id) return null;
    if (kind === 'state') filter = { kind, stateId: id };
    else if (kind === 'label') filter = { kind, labelId: id };
    else filter = { kind: 'view', viewId: id };
  }
  if (rest.length === 0) return { navigator: 'sessions', sessionFilter: filter, details: null };
  const [word, id, ...more] = rest;
  // Accepts exactly `session` and an id that isn't empty; one more segment refuses the route.
  if (word !== 'session' || !id || more.length > 0) return null;
  return { navigator: 'sessions', sessionFilter: filter, details: { type: 'session', id } };
}

type ItemDetails = ParsedCompoundRoute['details'];

/** `undefined` when the segments fit no form. */
function parseItem(segments: string[], kind: string, hasCatalog: boolean): ItemDetails | undefined {
  const [word, id, ...more] = segments;
  // No segments means the list, which is null and a valid answer. Callers must compare with
  // `undefined` to find a failure.
  if (word === undefined) return null;
  // Only a bare `catalog` counts; with a segment after it, the route falls through and is refused.
  if (hasCatalog && word === 'catalog' && id === undefined) return { type: 'catalog', id: 'catalog' };
  // A folder's name may hold blanks, which a link carries as escapes.
  return word === kind && id && more.length === 0 ? { type: kind, id: decode(id) ?? id } : undefined;
}

function parseSources(segments: string[]): ParsedCompoundRoute | null {
  const sourceType = SOURCE_TYPES.find((type) => type === segments[0]);
  // A type in first place is a filter and is cut off before the item is read:
  // `sources/mcp/source/notes` gives the filter `mcp` and the item `notes`. The catalog exists
  // only without a filter, so `sources/mcp/catalog` is refused.
  const details = parseItem(sourceType ? segments.slice(1) : segments, 'source', !sourceType);
  if (details === undefined) return null;
  return { navigator: 'sources', ...(sourceType && { sourceFilter: { kind: 'type', sourceType } }), details };
}

function parseAutomations(segments: string[]): ParsedCompoundRoute | null {
  const automationType = AUTOMATION_TYPES.find((type) => type === segments[0]);
  // Same form as for sources: `automations/scheduled/automation/daily` is the item `daily` in a
  // filtered list.
  const details = parseItem(automationType ? segments.slice(1) : segments, 'automation', !automationType);
  if (details === undefined) return null;
  return {
    navigator: 'automations',
    ...(automationType && { automationFilter: { kind: 'type', automationType } }),
    details,
  };
}

function parseFlows(segments: string[]): ParsedCompoundRoute | null {
  const [word, name, tail, runId, ...more] = segments;
  // Stays undefined when there is no second segment, which the catalog and runs pages below
  // require. A name with a malformed escape is kept as it stands.
  const slug = name && (decode(name) ?? name);
  const found = (details: ItemDetails): ParsedCompoundRoute => ({ navigator: 'flows', details });
  if (word === undefined) return found(null);
  if ((word === 'catalog' || word === 'runs') && slug === undefined) return found({ type: word, id: word });
  if (word !== 'flow' || !slug || more.length > 0) return null;
  if (tail === undefined) return found({ type: 'flow', id: slug });
  if (tail === 'edit' && runId === undefined) return found({ type: 'flow-edit', id: slug });
  // Slug and run id share the one id field, joined by a slash; `buildFlowsRoute` and `flowDetails`
  // split them there.
  return tail === 'runs' && runId ? found({ type: 'flow-run', id: `${slug}/${runId}` }) : null;
}

/**
 * The word that stands before an item's id in each navigator's routes. Reading and writing both
 * take it from here, which keeps them in step.
 */
const ITEM_KINDS = { skills: 'skill', colleagues: 'colleague', projects: 'project', terminals: 'terminal' } as const;

/** Reads a view route; everything from a "?" on is ignored, so that a stray query never becomes part of an id. */
export function parseCompoundRoute(route: string): ParsedCompoundRoute | null {
  const path = route.split('?', 1)[0] ?? '';
  const [first = '', ...rest] = path.split('/');
  switch (first) {
    case 'allSessions':
    case 'flagged':
    case 'archived':
    case 'state':
    case 'label':
    case 'view':
      return parseSessions([first, ...rest]);
    // The board has neither filter nor open chat in its route, so it stands for all chats, and
    // anything after it is refused.
    case 'board':
      return rest.length > 0
        ? null
        : { navigator: 'sessions', sessionFilter: { kind: 'allSessions' }, viewMode: 'board', details: null };
    case 'sources':
      return parseSources(rest);
    case 'automations':
      return parseAutomations(rest);
    case 'flows':
      return parseFlows(rest);
    case 'skills':
    case 'colleagues':
    case 'projects':
    case 'terminals': {
      // Of these four, only skills have a catalog.
      const details = parseItem(rest, ITEM_KINDS[first], first === 'skills');
      return details === undefined ? null : { navigator: first, details };
    }
    case 'files':
    case 'media':
      return rest.length > 0 ? null : { navigator: first, details: null };
    case 'settings': {
      const [subpage, ...more] = rest;
      if (subpage === undefined) return { navigator: 'settings', details: null };
      // Checked here because later code casts this text to a settings page without another test.
      if (more.length > 0 || !isValidSettingsSubpage(subpage)) return null;
      return { navigator: 'settings', details: { type: subpage, id: subpage } };
    }
    default:
      return null;
  }
}

function buildSessionsRoute({ sessionFilter, viewMode, details }: ParsedCompoundRoute): string {
  // Comes first because the board's route has no place for a filter or a chat; reading it back
  // gives all chats.
  if (viewMode === 'board') return 'board';
  if (!sessionFilter) return 'allSessions';
  let base: string = sessionFilter.kind;
  if (sessionFilter.kind === 'state') base = `state/${sessionFilter.stateId}`;
  if (sessionFilter.kind === 'label') base = `label/${encodeURIComponent(sessionFilter.labelId)}`;
  if (sessionFilter.kind === 'view') base = `view/${encodeURIComponent(sessionFilter.viewId)}`;
  // The session id is written as it is, and `parseSessions` doesn't decode it either.
  return details ? `${base}/session/${details.id}` : base;
}

function buildFlowsRoute(details: ItemDetails): string {
  if (!details) return 'flows';
  if (details.type === 'catalog' || details.type === 'runs') return `flows/${details.type}`;
  if (details.type === 'flow-edit') return `flows/flow/${escapeName(details.id)}/edit`;
  if (details.type !== 'flow-run') return `flows/flow/${escapeName(details.id)}`;
  // Split before escaping, since `escapeName` would turn the joining slash into `%2F`.
  // `nightly/r7` becomes `flows/flow/nightly/runs/r7`.
  const [slug = '', runId] = details.id.split('/');
  return `flows/flow/${escapeName(slug)}/runs/${runId}`;
}

export function buildCompoundRoute(parsed: ParsedCompoundRoute): string {
  const { navigator, details } = parsed;
  switch (navigator) {
    case 'sessions':
      return buildSessionsRoute(parsed);
    case 'flows':
      return buildFlowsRoute(details);
    case 'files':
    case 'media':
      return navigator;
    case 'settings':
      return details ? `settings/${details.type}` : 'settings';
    default: {
      // Before the filter is looked at, because the parser accepts a catalog only directly after
      // the navigator.
      if (details?.type === 'catalog') return `${navigator}/catalog`;
      // Only sources and automations have a type, and each has its own filter field, so at most
      // one applies.
      const type = parsed.sourceFilter?.sourceType ?? parsed.automationFilter?.automationType;
      const base = type ? `${navigator}/${type}` : navigator;
      const kind = { ...ITEM_KINDS, sources: 'source', automations: 'automation' }[navigator];
      // The filter stays in front of an open item, so that going back can restore the same list. A
      // name like `a/b` is written as `a%2Fb`; a bare slash would make two segments, which
      // `parseItem` refuses.
      return details ? `${base}/${kind}/${escapeName(details.id)}` : base;
    }
  }
}

function describeSessions({ sessionFilter, details }: ParsedCompoundRoute): ParsedRoute {
  const filter = sessionFilter ?? { kind: 'allSessions' };
  // What remains besides `kind` is one id or nothing.
  const { kind, ...ids } = filter;
  const id = Object.values(ids)[0] as string | undefined;
  // An open chat takes the place of `id`, so the filter moves into the params:
  // `label/work/session/s1` gives the id `s1` and the params `filter: 'label'` and `labelId:
  // 'work'`.
  if (details) return { type: 'view', name: 'session', id: details.id, params: { filter: kind, ...ids } };
  return { type: 'view', name: kind, ...(id !== undefined && { id }), params: {} };
}

function describeView(parsed: ParsedCompoundRoute): ParsedRoute {
  const { navigator, details } = parsed;
  if (navigator === 'sessions') return describeSessions(parsed);
  if (navigator === 'settings') {
    // The bare settings route and its `app` page share one name; other pages go by their own.
    return { type: 'view', name: !details || details.type === 'app' ? 'settings' : details.type, params: {} };
  }
  if (!details || navigator === 'files' || navigator === 'media') return { type: 'view', name: navigator, params: {} };
  // Drops the plural s: `skills/skill/notes` becomes `skill-info` with the id `notes`. A run of a
  // flow becomes `flow-info` with the joined id `nightly/r7`.
  return { type: 'view', name: `${navigator.replace(/s$/, '')}-info`, id: details.id, params: {} };
}

/** Tells actions from views. Answers null for anything else and never throws. */
export function parseRoute(route: string): ParsedRoute | null {
  const compound = isCompoundRoute(route) ? parseCompoundRoute(route) : null;
  if (compound) return describeView(compound);
  const [path = '', query = ''] = route.split('?');
  // Empty segments are dropped, so a leading or doubled slash doesn't shift the places of name and
  // id.
  const [word, name, id] = path.split('/').filter(Boolean);
  if (word !== 'action' || !name) return null;
  // `action/rename/s1?name=Notes` gives the name `rename`, the id `s1` and the params `{ name:
  // 'Notes' }`. The query's values are decoded but the id is not, and of a repeated parameter the
  // last value stays.
  return { type: 'action', name, ...(id && { id }), params: Object.fromEntries(new URLSearchParams(query)) };
}
