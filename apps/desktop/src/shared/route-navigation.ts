/*
 * Converts between route strings and navigation states, with the route parser's
 * ParsedCompoundRoute as the step between. Reading goes from the string through
 * `parseCompoundRoute` to a state, and writing takes the reverse way through `buildCompoundRoute`.
 * The two converters mirror each other, so a field added to one must be added to the other. The
 * right sidebar isn't part of the route: it travels in a parameter of its own, with its own parse
 * and build functions.
 */
import type { NavigationState, RightSidebarPanel } from './navigation-state.ts';
import { buildCompoundRoute, isCompoundRoute, parseCompoundRoute, type ParsedCompoundRoute } from './route-parser.ts';
import type { SettingsSubpage } from './settings-pages.ts';

type FlowDetails = Extract<NavigationState, { navigator: 'flows' }>['details'];

function flowDetails(details: ParsedCompoundRoute['details']): FlowDetails {
  if (!details) return null;
  if (details.type === 'catalog' || details.type === 'runs') return { type: details.type };
  if (details.type === 'flow-run') {
    // The parsed form has room for one id, so a run comes as slug and run id joined: `nightly/r7`
    // becomes the slug `nightly` and the run `r7`. `itemId` joins them again.
    const [flowSlug = '', runId = ''] = details.id.split('/');
    return { type: 'flow-run', flowSlug, runId };
  }
  return { type: details.type === 'flow-edit' ? 'flow-edit' : 'flow', flowSlug: details.id };
}

function convertCompoundToNavigationState(parsed: ParsedCompoundRoute): NavigationState {
  const { navigator, details } = parsed;
  // Must win over the item branches below: a parsed catalog has the id `catalog`, which would
  // otherwise pass for the slug of an item.
  const catalog = details?.type === 'catalog' ? ({ type: 'catalog' } as const) : null;
  switch (navigator) {
    case 'settings':
      // The parsed form keeps the subpage in `details.type`. The cast relies on
      // `parseCompoundRoute` having checked it with `isValidSettingsSubpage`.
      return { navigator, subpage: details ? (details.type as SettingsSubpage) : null };
    case 'sources':
      return {
        navigator,
        ...(parsed.sourceFilter && { filter: parsed.sourceFilter }),
        details: catalog ?? (details && { type: 'source', sourceSlug: details.id }),
      };
    case 'automations':
      return {
        navigator,
        ...(parsed.automationFilter && { filter: parsed.automationFilter }),
        details: catalog ?? (details && { type: 'automation', automationId: details.id }),
      };
    case 'skills':
      return { navigator, details: catalog ?? (details && { type: 'skill', skillSlug: details.id }) };
    case 'colleagues':
      return { navigator, details: details && { type: 'colleague', colleagueId: details.id } };
    case 'terminals':
      return { navigator, details: details && { type: 'terminal', terminalId: details.id } };
    case 'projects':
      return { navigator, details: details && { type: 'project', projectSlug: details.id } };
    case 'flows':
      return { navigator, details: flowDetails(details) };
    case 'files':
    case 'media':
      return { navigator, details: null };
    case 'sessions': {
      const filter = parsed.sessionFilter ?? { kind: 'allSessions' };
      if (details) return { navigator, filter, details: { type: 'session', sessionId: details.id } };
      // The view mode is kept only when no chat is open. The spread leaves the field out when it
      // is absent, which means the list.
      return { navigator, filter, ...(parsed.viewMode && { viewMode: parsed.viewMode }), details: null };
    }
  }
}

function itemId(details: Exclude<Exclude<NavigationState, { navigator: 'settings' }>['details'], null>): string {
  if (details.type === 'flow-run') return `${details.flowSlug}/${details.runId}`;
  // Without `type`, what remains is the one id, whatever its field is called: `{ type: 'skill',
  // skillSlug: 'notes' }` gives `notes`. Catalog and runs have nothing left and use their type as
  // id. An item with two ids needs a case of its own, like the run above.
  const { type, ...ids } = details;
  return (Object.values(ids)[0] as string | undefined) ?? type;
}

function navigationStateToCompoundRoute(state: NavigationState): ParsedCompoundRoute {
  if (state.navigator === 'settings') {
    // Type and id are both the subpage, the same shape that the parser produces.
    return { navigator: 'settings', details: state.subpage && { type: state.subpage, id: state.subpage } };
  }
  const details = state.details && { type: state.details.type, id: itemId(state.details) };
  switch (state.navigator) {
    case 'sessions':
      return {
        navigator: 'sessions',
        sessionFilter: state.filter,
        ...(state.viewMode && { viewMode: state.viewMode }),
        details,
      };
    case 'sources':
      return { navigator: 'sources', ...(state.filter && { sourceFilter: state.filter }), details };
    case 'automations':
      return { navigator: 'automations', ...(state.filter && { automationFilter: state.filter }), details };
    default:
      return { navigator: state.navigator, details };
  }
}

/**
 * `files/src/a.ts` opens the files panel at `src/a.ts`, and `files/` opens it without a path.
 * Undefined stands for a missing or unknown value.
 */
export function parseRightSidebarParam(value?: string | null): RightSidebarPanel | undefined {
  if (!value) return undefined;
  if (value === 'history') return { type: 'history' };
  if (value.startsWith('files')) {
    const path = value.startsWith('files/') ? value.slice('files/'.length) : '';
    return path ? { type: 'files', path } : { type: 'files' };
  }
  return value === 'none' ? { type: 'none' } : undefined;
}

export function buildRightSidebarParam(panel?: RightSidebarPanel): string | undefined {
  // A closed panel is written as no parameter, so reading it back gives undefined and not `{ type:
  // 'none' }`.
  if (!panel || panel.type === 'none') return undefined;
  if (panel.type === 'history') return 'history';
  return panel.path ? `files/${panel.path}` : 'files';
}

/** Null for anything that is no view route, actions included. */
export function parseRouteToNavigationState(route: string, sidebarParam?: string | null): NavigationState | null {
  const compound = isCompoundRoute(route) ? parseCompoundRoute(route) : null;
  if (!compound) return null;
  const state = convertCompoundToNavigationState(compound);
  // An unknown sidebar value doesn't refuse the route; the state just comes without a panel.
  const rightSidebar = parseRightSidebarParam(sidebarParam);
  return rightSidebar ? { ...state, rightSidebar } : state;
}

export const buildRouteFromNavigationState = (state: NavigationState): string =>
  buildCompoundRoute(navigationStateToCompoundRoute(state));
