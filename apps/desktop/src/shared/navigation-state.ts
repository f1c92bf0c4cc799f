/*
 * Describes what a panel shows as a union told apart by `navigator`, and turns such a state into a
 * short string key and back. `getNavigationStateKey` writes the keys and `parseNavigationStateKey`
 * reads them, so a new kind of item needs a change in both. A key leaves out the right sidebar,
 * the view mode and the filters of sources and automations; a state read back from it lacks them.
 * The remaining helpers narrow a state to one navigator, or ask for and remove its open item.
 */
import { isValidSettingsSubpage, type SettingsSubpage } from './settings-pages.ts';

/**
 * These lists exist at run time as well as giving the types below: the route parser looks a
 * segment up in them, so a value added here also becomes a valid segment of a route.
 */
export const SOURCE_TYPES = ['api', 'mcp', 'local', 'browser'] as const;
export const AUTOMATION_TYPES = ['scheduled', 'event', 'agentic'] as const;

export type SourceType = (typeof SOURCE_TYPES)[number];
export type AutomationType = (typeof AUTOMATION_TYPES)[number];

/**
 * A kind carries either no id or exactly one. `describeSessions` in the route parser counts on
 * this when it takes the first field besides `kind` as the id.
 */
export type SessionFilter =
  | { kind: 'allSessions' }
  | { kind: 'flagged' }
  | { kind: 'archived' }
  | { kind: 'state'; stateId: string }
  | { kind: 'label'; labelId: string }
  | { kind: 'view'; viewId: string };

export type SourceFilter = { kind: 'type'; sourceType: SourceType };
export type AutomationFilter = { kind: 'type'; automationType: AutomationType };

export type RightSidebarPanel = { type: 'files'; path?: string } | { type: 'history' } | { type: 'none' };

/**
 * The literal type of `navigator` is what lets TypeScript narrow the union. `rightSidebar` is
 * independent of it and may accompany any state.
 */
interface NavigationBase<Navigator extends string> {
  navigator: Navigator;
  rightSidebar?: RightSidebarPanel;
}

export interface SessionsNavigationState extends NavigationBase<'sessions'> {
  filter: SessionFilter;
  /** Absent means the list; the board has no open session. */
  viewMode?: 'list' | 'board';
  details: { type: 'session'; sessionId: string } | null;
}
/**
 * `details: null` means that just the list is shown. The catalog is a page of its own without an
 * id, yet it counts as an open item.
 */
export interface SourcesNavigationState extends NavigationBase<'sources'> {
  filter?: SourceFilter;
  details: { type: 'source'; sourceSlug: string } | { type: 'catalog' } | null;
}
export interface SkillsNavigationState extends NavigationBase<'skills'> {
  details: { type: 'skill'; skillSlug: string } | { type: 'catalog' } | null;
}
export interface ColleaguesNavigationState extends NavigationBase<'colleagues'> {
  details: { type: 'colleague'; colleagueId: string } | null;
}
export interface AutomationsNavigationState extends NavigationBase<'automations'> {
  filter?: AutomationFilter;
  details: { type: 'automation'; automationId: string } | { type: 'catalog' } | null;
}
/**
 * A run is named by its flow and its own id together; this is the one item here that needs two
 * ids.
 */
export interface FlowsNavigationState extends NavigationBase<'flows'> {
  details:
    | { type: 'flow' | 'flow-edit'; flowSlug: string }
    | { type: 'flow-run'; flowSlug: string; runId: string }
    | { type: 'runs' }
    | { type: 'catalog' }
    | null;
}
export interface ProjectsNavigationState extends NavigationBase<'projects'> {
  details: { type: 'project'; projectSlug: string } | null;
}
export interface FilesNavigationState extends NavigationBase<'files'> {
  details: null;
}
export interface MediaNavigationState extends NavigationBase<'media'> {
  details: null;
}
export interface TerminalsNavigationState extends NavigationBase<'terminals'> {
  details: { type: 'terminal'; terminalId: string } | null;
}
/** Has no `details`: code that asks for an open item tests first whether the field exists. */
export interface SettingsNavigationState extends NavigationBase<'settings'> {
  subpage: SettingsSubpage | null;
}

/** What a panel, and through its focused panel a window, shows. */
export type NavigationState =
  | SessionsNavigationState
  | SourcesNavigationState
  | SkillsNavigationState
  | ColleaguesNavigationState
  | AutomationsNavigationState
  | FlowsNavigationState
  | ProjectsNavigationState
  | FilesNavigationState
  | MediaNavigationState
  | TerminalsNavigationState
  | SettingsNavigationState;

export type NavigatorType = NavigationState['navigator'];

/**
 * A shared object: copy it to change a field, or the default changes for everyone who uses it.
 */
export const DEFAULT_NAVIGATION_STATE: NavigationState = {
  navigator: 'sessions',
  filter: { kind: 'allSessions' },
  details: null,
};

/**
 * The argument's literal type decides what the guard narrows to, and its value is what gets
 * compared, so the two can't drift apart. `guard('flows')`, for example, narrows to
 * FlowsNavigationState.
 */
const guard =
  <Navigator extends NavigatorType>(navigator: Navigator) =>
  (state: NavigationState): state is Extract<NavigationState, { navigator: Navigator }> =>
    state.navigator === navigator;

export const isSessionsNavigation = guard('sessions');
export const isSourcesNavigation = guard('sources');
export const isSettingsNavigation = guard('settings');
export const isSkillsNavigation = guard('skills');
export const isColleaguesNavigation = guard('colleagues');
export const isAutomationsNavigation = guard('automations');
export const isFlowsNavigation = guard('flows');
export const isProjectsNavigation = guard('projects');
export const isFilesNavigation = guard('files');
export const isMediaNavigation = guard('media');
export const isTerminalsNavigation = guard('terminals');

/** Whether the user has gone past the list into an item: a narrow window shows one or the other. */
export function isDetailNavState(state: NavigationState | null | undefined): boolean {
  // No state at all counts as being on the list.
  if (!state) return false;
  // Settings have `subpage` in place of `details`, so the navigator must be tested before either
  // field is read. A catalog is not null and therefore counts as gone into.
  return (state.navigator === 'settings' ? state.subpage : state.details) !== null;
}

/** The list that an open item belongs to, filtered as it was. */
export const withoutDetails = (state: NavigationState): NavigationState =>
  state.navigator === 'settings' ? { ...state, subpage: null } : { ...state, details: null };

/**
 * Kinds without an id are their own key; the others put the id after a colon, as in `label:work`.
 * `parseSessionFilterKey` reads this form back.
 */
export function getSessionFilterKey(filter: SessionFilter): string {
  switch (filter.kind) {
    case 'state':
      return `state:${filter.stateId}`;
    case 'label':
      return `label:${filter.labelId}`;
    case 'view':
      return `view:${filter.viewId}`;
    default:
      return filter.kind;
  }
}

function parseSessionFilterKey(key: string): SessionFilter | null {
  if (key === 'allSessions' || key === 'flagged' || key === 'archived') return { kind: key };
  // Splits at the first colon only, so an id may hold colons itself: `label:a:b` gives the label
  // id `a:b`.
  const colon = key.indexOf(':');
  const id = key.slice(colon + 1);
  // Without a colon the index is -1 and `id` is the whole key, so this test has to come before
  // `id` is used. It also refuses an empty id, as in `state:`.
  if (colon < 0 || !id) return null;
  switch (key.slice(0, colon)) {
    case 'state':
      return { kind: 'state', stateId: id };
    case 'label':
      return { kind: 'label', labelId: id };
    case 'view':
      return { kind: 'view', viewId: id };
    default:
      return null;
  }
}

/** A short name of a state: navigator, open item and, for the chat list, its filter. */
export function getNavigationStateKey(state: NavigationState): string {
  if (state.navigator === 'settings') return state.subpage ? `settings:${state.subpage}` : 'settings';
  if (state.navigator === 'sessions') {
    // The filter is part of the key even with an open chat, so the same chat under two filters has
    // two keys: `flagged/session/s1` and `label:work/session/s1`.
    const filter = getSessionFilterKey(state.filter);
    return state.details ? `${filter}/session/${state.details.sessionId}` : filter;
  }
  const details = state.details;
  if (!details) return state.navigator;
  switch (details.type) {
    // These pages have no id, so the navigator and the word suffice, as in `flows/runs`.
    // FIXED_KEYS must hold an entry for each such pair.
    case 'catalog':
    case 'runs':
      return `${state.navigator}/${details.type}`;
    case 'source':
      return `sources/source/${details.sourceSlug}`;
    case 'skill':
      return `skills/skill/${details.skillSlug}`;
    case 'colleague':
      return `colleagues/colleague/${details.colleagueId}`;
    case 'automation':
      return `automations/automation/${details.automationId}`;
    case 'project':
      return `projects/project/${details.projectSlug}`;
    case 'terminal':
      return `terminals/terminal/${details.terminalId}`;
    case 'flow':
      return `flows/flow/${details.flowSlug}`;
    case 'flow-edit':
      return `flows/flow/${details.flowSlug}/edit`;
    case 'flow-run':
      return `flows/flow/${details.flowSlug}/runs/${details.runId}`;
  }
}

/**
 * Whole keys that need no parsing. The parser hands out these very objects, so a caller must copy
 * a state before changing it.
 */
const FIXED_KEYS: Readonly<Record<string, NavigationState>> = {
  sources: { navigator: 'sources', details: null },
  skills: { navigator: 'skills', details: null },
  colleagues: { navigator: 'colleagues', details: null },
  automations: { navigator: 'automations', details: null },
  projects: { navigator: 'projects', details: null },
  terminals: { navigator: 'terminals', details: null },
  flows: { navigator: 'flows', details: null },
  files: { navigator: 'files', details: null },
  media: { navigator: 'media', details: null },
  'sources/catalog': { navigator: 'sources', details: { type: 'catalog' } },
  'skills/catalog': { navigator: 'skills', details: { type: 'catalog' } },
  'automations/catalog': { navigator: 'automations', details: { type: 'catalog' } },
  'flows/catalog': { navigator: 'flows', details: { type: 'catalog' } },
  'flows/runs': { navigator: 'flows', details: { type: 'runs' } },
  settings: { navigator: 'settings', subpage: null },
};

/**
 * Prefixes followed by an id. The whole remainder is the id, slashes included, and an empty one
 * opens the list: `skills/skill/` gives `details: null`.
 */
const ITEM_KEYS: readonly [prefix: string, open: (id: string) => NavigationState][] = [
  ['sources/source/', (id) => ({ navigator: 'sources', details: id ? { type: 'source', sourceSlug: id } : null })],
  ['skills/skill/', (id) => ({ navigator: 'skills', details: id ? { type: 'skill', skillSlug: id } : null })],
  [
    'colleagues/colleague/',
    (id) => ({ navigator: 'colleagues', details: id ? { type: 'colleague', colleagueId: id } : null }),
  ],
  [
    'automations/automation/',
    (id) => ({ navigator: 'automations', details: id ? { type: 'automation', automationId: id } : null }),
  ],
  ['projects/project/', (id) => ({ navigator: 'projects', details: id ? { type: 'project', projectSlug: id } : null })],
  [
    'terminals/terminal/',
    (id) => ({ navigator: 'terminals', details: id ? { type: 'terminal', terminalId: id } : null }),
  ],
];

/**
 * Flows can't use the table above, because words may follow the slug. `nightly/runs/r7` splits
 * into the slug `nightly`, the word `runs` and the run `r7`; a key with a fourth piece is refused.
 */
function parseFlowKey(rest: string): NavigationState | null {
  const [flowSlug, word, runId, ...more] = rest.split('/');
  if (!flowSlug || more.length > 0) return null;
  if (word === undefined) return { navigator: 'flows', details: { type: 'flow', flowSlug } };
  // A trailing slash makes `runId` an empty string instead of undefined, so `nightly/edit/` is no
  // edit key.
  if (word === 'edit' && runId === undefined) return { navigator: 'flows', details: { type: 'flow-edit', flowSlug } };
  if (word === 'runs' && runId) return { navigator: 'flows', details: { type: 'flow-run', flowSlug, runId } };
  return null;
}

function parseSessionsKey(key: string): NavigationState | null {
  // Split only when a chat is named, so that a filter id with a slash stays whole: `label:a/b` is
  // one piece.
  const open = key.includes('/session/');
  const pieces = open ? key.split('/') : [key];
  const filter = parseSessionFilterKey(pieces[0] ?? '');
  if (!filter) return null;
  // In `flagged/session/s1` the pieces are the filter, the word `session` and the id. If the id is
  // empty, the list opens with its filter.
  const sessionId = pieces[2];
  return { navigator: 'sessions', filter, details: sessionId ? { type: 'session', sessionId } : null };
}

/**
 * Goes from the most definite form to the least: whole keys, item prefixes, flows, settings, and
 * then the chat filters, which have no common prefix. Gives null for a key that fits none of them.
 */
export function parseNavigationStateKey(key: string): NavigationState | null {
  // `hasOwn` keeps inherited names out: a key such as `constructor` would otherwise find a member
  // of Object.prototype.
  if (Object.hasOwn(FIXED_KEYS, key)) return FIXED_KEYS[key] ?? null;
  for (const [prefix, open] of ITEM_KEYS) {
    if (key.startsWith(prefix)) return open(key.slice(prefix.length));
  }
  if (key.startsWith('flows/flow/')) return parseFlowKey(key.slice('flows/flow/'.length));
  if (key.startsWith('settings:')) {
    const subpage = key.slice('settings:'.length);
    // Keys are plain strings and may name a page that doesn't exist; such a key gives null, not
    // the settings list.
    return isValidSettingsSubpage(subpage) ? { navigator: 'settings', subpage } : null;
  }
  return parseSessionsKey(key);
}
