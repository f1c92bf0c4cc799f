/*
 * Checks that route strings, navigation states and state keys agree with one another, and that
 * action routes can be read back. The `VIEWS` table drives the first part: a row's route is parsed
 * to its state, the state is built back to the route, and its key is compared and parsed again.
 * Further cases cover names with percent signs, the right sidebar, and routes that have to give
 * null. The second part writes an action with `routes` and reads it with `parseRoute`, which also
 * describes views by name.
 */
import { describe, expect, it } from 'vitest';
import {
  DEFAULT_NAVIGATION_STATE,
  getNavigationStateKey,
  parseNavigationStateKey,
  type NavigationState,
} from './navigation-state.ts';
import {
  buildRightSidebarParam,
  buildRouteFromNavigationState,
  parseRightSidebarParam,
  parseRouteToNavigationState,
} from './route-navigation.ts';
import { isCompoundRoute, parseCompoundRoute, parseRoute } from './route-parser.ts';
import { routes } from './routes.ts';

/** Each view route with the state it shows and that state's key. */
const VIEWS: [route: string, state: NavigationState, key: string][] = [
  ['allSessions', DEFAULT_NAVIGATION_STATE, 'allSessions'],
  [
    'label/big%20task/session/s1',
    {
      navigator: 'sessions',
      filter: { kind: 'label', labelId: 'big task' },
      details: { type: 'session', sessionId: 's1' },
    },
    'label:big task/session/s1',
  ],
  [
    'state/in-review',
    { navigator: 'sessions', filter: { kind: 'state', stateId: 'in-review' }, details: null },
    'state:in-review',
  ],
  ['sources/catalog', { navigator: 'sources', details: { type: 'catalog' } }, 'sources/catalog'],
  [
    'sources/mcp/source/github',
    {
      navigator: 'sources',
      filter: { kind: 'type', sourceType: 'mcp' },
      details: { type: 'source', sourceSlug: 'github' },
    },
    'sources/source/github',
  ],
  [
    'automations/scheduled',
    { navigator: 'automations', filter: { kind: 'type', automationType: 'scheduled' }, details: null },
    'automations',
  ],
  [
    'skills/skill/review',
    { navigator: 'skills', details: { type: 'skill', skillSlug: 'review' } },
    'skills/skill/review',
  ],
  [
    'flows/flow/nightly/runs/r1',
    { navigator: 'flows', details: { type: 'flow-run', flowSlug: 'nightly', runId: 'r1' } },
    'flows/flow/nightly/runs/r1',
  ],
  [
    'flows/flow/nightly/edit',
    { navigator: 'flows', details: { type: 'flow-edit', flowSlug: 'nightly' } },
    'flows/flow/nightly/edit',
  ],
  ['files', { navigator: 'files', details: null }, 'files'],
  ['settings', { navigator: 'settings', subpage: null }, 'settings'],
  ['settings/app', { navigator: 'settings', subpage: 'app' }, 'settings:app'],
];

describe('view routes', () => {
  it.each(VIEWS)('%s survives the way to a state and back', (route, state, key) => {
    expect(parseRouteToNavigationState(route)).toEqual(state);
    expect(buildRouteFromNavigationState(state)).toBe(route);
    // The key is not the route: it holds a label's id unescaped, as in `label:big
    // task/session/s1`, and drops the type filter, so `sources/mcp/source/github` has the key
    // `sources/source/github`.
    expect(getNavigationStateKey(state)).toBe(key);
    // Only the keys are compared here, since a key without the type can't give back a state
    // filtered by `mcp`.
    expect(getNavigationStateKey(parseNavigationStateKey(key)!)).toBe(key);
  });

  it('reads the name of a folder as it stands, and as a link carries it', () => {
    // `100% sure` holds no valid escape, and yet has to come through unchanged instead of failing.
    // The `replace` alters only `Code%20Review`; the other two names are expected just as they
    // were written.
    for (const slug of ['Code Review', 'Code%20Review', '100% sure'])
      expect(parseCompoundRoute(`skills/skill/${slug}`)?.details?.id).toBe(slug.replace('%20', ' '));
  });

  it('ignores a stray query and takes a right sidebar beside the route', () => {
    expect(parseCompoundRoute('label/task?stray=x')?.sessionFilter).toEqual({ kind: 'label', labelId: 'task' });
    // The first segment names the panel; the rest, slashes included, is the path.
    expect(parseRouteToNavigationState('allSessions', 'files/a/b.md')?.rightSidebar).toEqual({
      type: 'files',
      path: 'a/b.md',
    });
    expect(buildRightSidebarParam(parseRightSidebarParam('history'))).toBe('history');
    expect(buildRightSidebarParam({ type: 'none' })).toBeUndefined();
  });

  // Refused in turn: an empty text, a leading slash, wrong case, an empty state id, an escape cut
  // off inside a character, an unknown settings page, a catalog beneath a source type, and a flow
  // followed by a word that is neither `edit` nor `runs`.
  it.each([
    '',
    '/allSessions',
    'AllSessions',
    'state/',
    'label/%E0%A4%A',
    'settings/nope',
    'sources/api/catalog',
    'flows/flow/a/b',
  ])('refuses %j', (route) => expect(parseRouteToNavigationState(route)).toBeNull());
});

describe('action routes', () => {
  it('writes and reads a new session', () => {
    const route = routes.action.newSession({ input: 'hello there', send: true });
    expect(route).toBe('action/new-session?input=hello+there&send=true');
    // The space was written as `+` and is turned back here; `send` returns as the text `'true'`,
    // not as a boolean.
    expect(parseRoute(route)).toEqual({
      type: 'action',
      name: 'new-session',
      params: { input: 'hello there', send: 'true' },
    });
    expect(routes.action.newSession({ input: '' })).toBe('action/new-session?input=');
    expect(isCompoundRoute(route)).toBe(false);
  });

  it('keeps the id, and the last value of a repeated parameter', () => {
    expect(parseRoute('action/rename-session/s1?name=a&name=b%20c')).toEqual({
      type: 'action',
      name: 'rename-session',
      id: 's1',
      params: { name: 'b c' },
    });
    expect(parseRoute('action')).toBeNull();
    expect(parseRoute('go/new-session')).toBeNull();
  });

  it('describes views by name', () => {
    expect(parseRoute('allSessions/session/abc')).toMatchObject({
      name: 'session',
      id: 'abc',
      params: { filter: 'allSessions' },
    });
    expect(parseRoute('settings/shortcuts')?.name).toBe('shortcuts');
    // The `app` page is reported under the general name `settings`, while `shortcuts` has a name
    // of its own.
    expect(parseRoute('settings/app')?.name).toBe('settings');
    expect(parseRoute('colleagues/colleague/ada')).toMatchObject({ name: 'colleague-info', id: 'ada' });
  });
});
