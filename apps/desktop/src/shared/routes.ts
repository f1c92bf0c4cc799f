/*
 * Builds the strings that name an action or a view, so that callers don't put paths together by
 * hand. Actions start with `action/` and carry their arguments in the path or in a query. Views
 * with a list and an optional selected item go through `withItem`, with `sources` and
 * `automations` adding a type to the path first. The functions keep no state; `route-parser.ts`
 * and `route-navigation.ts` read the strings back.
 */
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { AutomationType, SourceType } from './navigation-state.ts';
import { escapeName } from './route-parser.ts';
import { HYBRID_SETTINGS_PAGES, type SettingsScope, type SettingsSubpage } from './settings-pages.ts';

/**
 * Holds the name and value without the `?`, which `settingsInScope` puts before it.
 */
export const WORKSPACE_SCOPE = 'scope=workspace';

export type ActionRoute = `action/${string}`;
/**
 * A plain string, so `Route` accepts any string too, and a mistyped view shows up only when it is
 * parsed.
 */
export type ViewRoute = string;
/** Names something to do or something to show; deep links carry the same strings. */
export type Route = ActionRoute | ViewRoute;

interface NewSessionParams {
  input?: string;
  name?: string;
  /** Sends `input` at once. */
  send?: boolean;
  status?: string;
  label?: string;
  project?: string;
}

/**
 * The order of the pairs is their order in the query.
 */
type QueryPairs = readonly (readonly [name: string, value: string | undefined])[];

/** An empty text is a value and is written; only absent values are left out. */
export function toQueryString(params?: QueryPairs): string {
  // The type predicate tells the compiler that the values left are strings, as `URLSearchParams`
  // needs.
  const given = (params ?? []).filter((pair): pair is [string, string] => pair[1] !== undefined);
  // `URLSearchParams` escapes the values and writes a space as `+`: input `hello there` with
  // `send` gives `?input=hello+there&send=true`. With nothing given there is no lone `?`.
  return given.length > 0 ? `?${new URLSearchParams(given)}` : '';
}

/**
 * Without an id, or with an empty one, the route stays that of the list. Only the id is escaped
 * here, so a base with free text in it has to come escaped, as `label` and `view` pass it.
 */
const withItem = (base: string, kind: string, id?: string): ViewRoute =>
  id ? `${base}/${kind}/${escapeName(id)}` : base;
/**
 * `sources('mcp', 'github')` gives `sources/mcp/source/github`; without the type it is
 * `sources/source/github`.
 */
const sources = (type?: SourceType, slug?: string): ViewRoute =>
  withItem(type ? `sources/${type}` : 'sources', 'source', slug);
const automations = (type?: AutomationType, id?: string): ViewRoute =>
  withItem(type ? `automations/${type}` : 'automations', 'automation', id);

export const routes = {
  action: {
    // A false `send` is left out like an absent one, so a reader finds either `true` or nothing.
    newSession: (params: NewSessionParams = {}): ActionRoute =>
      `action/new-session${toQueryString([
        ['input', params.input],
        ['name', params.name],
        ['send', params.send ? 'true' : undefined],
        ['status', params.status],
        ['label', params.label],
        ['project', params.project],
      ])}`,
    // Escaping keeps an `&` in the name from ending the value; a space becomes `%20` here, not
    // `+`.
    renameSession: (sessionId: string, name: string): ActionRoute =>
      `action/rename-session/${sessionId}?name=${encodeURIComponent(name)}`,
    deleteSession: (sessionId: string): ActionRoute => `action/delete-session/${sessionId}`,
    flagSession: (sessionId: string): ActionRoute => `action/flag-session/${sessionId}`,
    unflagSession: (sessionId: string): ActionRoute => `action/unflag-session/${sessionId}`,
    oauth: (sourceSlug: string): ActionRoute => `action/oauth/${sourceSlug}`,
    addSource: (): ActionRoute => 'action/add-source',
    deleteSource: (sourceSlug: string): ActionRoute => `action/delete-source/${sourceSlug}`,
    setPermissionMode: (sessionId: string, mode: PermissionMode): ActionRoute =>
      `action/set-mode/${sessionId}?mode=${mode}`,
    copyToClipboard: (text: string): ActionRoute => `action/copy?text=${encodeURIComponent(text)}`,
  },
  view: {
    allSessions: (sessionId?: string) => withItem('allSessions', 'session', sessionId),
    flagged: (sessionId?: string) => withItem('flagged', 'session', sessionId),
    archived: (sessionId?: string) => withItem('archived', 'session', sessionId),
    state: (stateId: string, sessionId?: string) => withItem(`state/${stateId}`, 'session', sessionId),
    // Escaped, an id with a space or a slash stays one segment: `big task` gives
    // `label/big%20task`.
    label: (labelId: string, sessionId?: string) =>
      withItem(`label/${encodeURIComponent(labelId)}`, 'session', sessionId),
    view: (viewId: string, sessionId?: string) => withItem(`view/${encodeURIComponent(viewId)}`, 'session', sessionId),
    board: (): ViewRoute => 'board',
    sources: (params: { sourceSlug?: string; type?: SourceType } = {}) => sources(params.type, params.sourceSlug),
    sourcesApi: (slug?: string) => sources('api', slug),
    sourcesMcp: (slug?: string) => sources('mcp', slug),
    sourcesLocal: (slug?: string) => sources('local', slug),
    sourcesBrowser: (slug?: string) => sources('browser', slug),
    sourcesCatalog: (): ViewRoute => 'sources/catalog',
    skills: (slug?: string) => withItem('skills', 'skill', slug),
    skillsCatalog: (): ViewRoute => 'skills/catalog',
    colleagues: (id?: string) => withItem('colleagues', 'colleague', id),
    automations: (params: { automationId?: string; type?: AutomationType } = {}) =>
      automations(params.type, params.automationId),
    automationsScheduled: (id?: string) => automations('scheduled', id),
    automationsEvent: (id?: string) => automations('event', id),
    automationsAgentic: (id?: string) => automations('agentic', id),
    automationsCatalog: (): ViewRoute => 'automations/catalog',
    flows: (): ViewRoute => 'flows',
    flowsCatalog: (): ViewRoute => 'flows/catalog',
    flow: (slug: string): ViewRoute => `flows/flow/${escapeName(slug)}`,
    flowEdit: (slug: string): ViewRoute => `flows/flow/${escapeName(slug)}/edit`,
    flowRun: (slug: string, runId: string): ViewRoute => `flows/flow/${escapeName(slug)}/runs/${runId}`,
    // Can't clash with a flow called `runs`, whose own route is `flows/flow/runs`.
    flowRuns: (): ViewRoute => 'flows/runs',
    settings: (subpage?: SettingsSubpage): ViewRoute => (subpage ? `settings/${subpage}` : 'settings'),
    /** For a window that doesn't know the scope: without it, a page of both shows the application's defaults. */
    settingsInScope: (subpage: SettingsSubpage, scope: SettingsScope): ViewRoute =>
      scope === 'workspace' && HYBRID_SETTINGS_PAGES.includes(subpage)
        ? `settings/${subpage}?${WORKSPACE_SCOPE}`
        : `settings/${subpage}`,
    projects: (slug?: string) => withItem('projects', 'project', slug),
    files: (): ViewRoute => 'files',
    media: (): ViewRoute => 'media',
    terminals: (id?: string) => withItem('terminals', 'terminal', id),
  },
};
