/*
 * Checks how a stored thinking level is read back, how the token budget depends on the model's
 * name, and how feature flags follow the environment. The functions are pure, while the flag cases
 * stub environment variables before they look at the flags.
 */
import { expect, it, vi } from 'vitest';
import { FEATURE_FLAGS } from '../../feature-flags.ts';
import { getThinkingTokens, isValidThinkingLevel, normalizeThinkingLevel } from './thinking.ts';

it('reads the middle of the older scale, but does not accept it anew', () => {
  expect(['high', 'think', 'ultra', undefined].map(normalizeThinkingLevel)).toEqual([
    'high',
    'medium',
    undefined,
    undefined,
  ]);
  expect(isValidThinkingLevel('think')).toBe(false);
});

it('gives Haiku models smaller budgets', () => {
  expect(getThinkingTokens('max', 'claude-haiku-4-5-20251001')).toBe(8000);
  expect(getThinkingTokens('max', 'claude-sonnet-4-20250514')).toBe(32000);
});

it.each([
  [{ VELTO_FEATURE_EMBEDDED_SERVER: ' Yes ' }, { embeddedServer: true }],
  [{ VELTO_FEATURE_EMBEDDED_SERVER: '2' }, { embeddedServer: false }],
  [{ NODE_ENV: 'Development' }, { developerFeedback: true }],
  [{ VELTO_DEBUG: '1' }, { developerFeedback: true }],
  [{ VELTO_DEBUG: '1', VELTO_FEATURE_DEVELOPER_FEEDBACK: '0' }, { developerFeedback: false }],
  [{ NODE_ENV: 'production' }, { developerFeedback: false }],
])('feature flags with %j', (environment, expected) => {
  // Cleared first, so that a value from the shell that runs the tests can't switch on developer
  // feedback; a row that sets it does so afterwards.
  vi.stubEnv('VELTO_DEBUG', undefined);
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  // The flags object was imported before any stub was set, so these rows pass only if each flag is
  // worked out when it is read.
  expect(FEATURE_FLAGS).toMatchObject(expected);
});
