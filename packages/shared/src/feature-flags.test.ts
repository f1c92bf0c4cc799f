/*
 * Sets environment variables and then reads a flag, which needs no fresh import because the
 * getters look at the environment themselves.
 */
import { expect, it, vi } from 'vitest';
import { FEATURE_FLAGS } from './feature-flags.ts';

it.each<[env: Record<string, string>, flag: keyof typeof FEATURE_FLAGS, isOn: boolean]>([
  [{}, 'embeddedServer', false],
  [{ VELTO_FEATURE_EMBEDDED_SERVER: ' Yes ' }, 'embeddedServer', true],
  [{ VELTO_FEATURE_EMBEDDED_SERVER: '2' }, 'embeddedServer', false],
  [{ VELTO_FEATURE_VELTO_AGENTS_CLI: 'on' }, 'veltoAgentsCli', true],
  [{ VELTO_DEBUG: '1' }, 'developerFeedback', true],
  [{ VELTO_DEBUG: 'true' }, 'developerFeedback', false],
  [{ NODE_ENV: 'Development', VELTO_FEATURE_DEVELOPER_FEEDBACK: 'off' }, 'developerFeedback', false],
  [{ VELTO_FEATURE_FAST_MODE: '1' }, 'fastMode', false],
])('with %j, %s is %s', (env, flag, isOn) => {
  // These three decide `developerFeedback` together, so they are blanked before a case sets its
  // own. Otherwise the shell or the test runner's `NODE_ENV` could change the result.
  const unset = { NODE_ENV: '', VELTO_DEBUG: '', VELTO_FEATURE_DEVELOPER_FEEDBACK: '' };
  for (const [name, value] of Object.entries({ ...unset, ...env })) vi.stubEnv(name, value);
  expect(FEATURE_FLAGS[flag]).toBe(isOn);
});
