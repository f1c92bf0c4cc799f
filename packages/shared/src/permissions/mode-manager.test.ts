/*
 * Checks a session's mode state from outside: how a restore, a change by the user and a hydrated
 * previous mode show in the diagnostics and in the text for the model, who is notified, and where
 * cycling leads.
 */
import { afterEach, expect, test } from 'vitest';
import {
  cleanupModeState,
  cyclePermissionMode,
  formatSessionState,
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  initializeModeState,
  modeManager,
  setPermissionMode,
  subscribeModeChanges,
} from './mode-manager.ts';
import type { PermissionMode } from './mode-types.ts';

const id = 'mode-manager-test';
// The tests share one session id, so without this the mode, version and listeners of one would
// leak into the next.
afterEach(() => cleanupModeState(id));

test('a restored mode is no transition, the change by hand after it is, and the model hears of it once', () => {
  initializeModeState(id, 'safe');
  expect(getPermissionModeDiagnostics(id)).toMatchObject({ modeVersion: 1, lastChangedBy: 'restore' });
  expect(formatSessionState(id)).toContain('(Unknown -> Explore, modeVersion=1)');

  setPermissionMode(id, 'allow-all', { changedBy: 'user' });
  expect(getPermissionModeDiagnostics(id).transitionDisplay).toBe('Explore -> Execute');
  const signal = 'modeChangeUserSignal';
  expect(formatSessionState(id, { consumeModeChangeUserSignal: true })).toContain(signal);
  expect(formatSessionState(id)).not.toContain(signal);
});

test('only a real change is announced, and hydrating is none', () => {
  const seen: PermissionMode[] = [];
  modeManager.registerCallbacks(id, { onStateChange: (state) => seen.push(state.permissionMode) });
  let notified = 0;
  const stop = subscribeModeChanges(id, () => (notified += 1));

  expect(setPermissionMode(id, 'ask')).toBe(false);
  hydratePreviousPermissionMode(id, 'safe');
  expect(setPermissionMode(id, 'safe')).toBe(true);
  stop();
  setPermissionMode(id, 'ask');

  // The subscriber was stopped before the last change, while the registered callback stays in
  // place and sees both.
  expect(seen).toEqual(['safe', 'ask']);
  expect(notified).toBe(1);
});

// One enabled mode is too few for a cycle, so the second row wraps around the full order; in the
// third, 'ask' is not enabled, so the first entry follows.
test.each<[PermissionMode, PermissionMode[], PermissionMode]>([
  ['ask', [], 'allow-all'],
  ['allow-all', ['ask'], 'safe'],
  ['ask', ['safe', 'allow-all'], 'safe'],
  ['allow-all', ['safe', 'allow-all'], 'safe'],
])('from %s with %j enabled the next mode is %s', (from, enabled, next) => {
  setPermissionMode(id, from);
  expect(cyclePermissionMode(id, enabled)).toBe(next);
});
