/*
 * Calls registered handlers with arguments of the wrong shape and expects an error that names the
 * bad field, before anything in the session is touched.
 */
import { expect, it, vi } from 'vitest';
import { SESSION_TOOL_REGISTRY } from './tool-defs.ts';
import type { SessionToolContext } from './types.ts';

it.each([
  ['set_session_labels', { labels: 'bug' }, 'labels'],
  ['set_session_labels', {}, 'labels'],
  ['set_session_labels', { labels: ['bug'], sessionId: 7 }, 'sessionId'],
  ['set_session_status', { status: ['done'] }, 'status'],
  ['send_agent_message', { sessionId: 'other', message: { text: 'hi' } }, 'message'],
  ['update_user_preferences', { notes: ['a'] }, 'notes'],
])('refuses %s with %j and changes nothing', async (name, args, field) => {
  // One spy stands behind all four actions, so a single check at the end covers whichever of them
  // a handler might have called.
  const act = vi.fn();
  const context = { setSessionLabels: act, setSessionStatus: act, sendAgentMessage: act, updatePreferences: act };
  const result = await SESSION_TOOL_REGISTRY.get(name)!.handler!(context as unknown as SessionToolContext, args);
  expect(result).toMatchObject({ isError: true, content: [{ text: expect.stringContaining(`at ${field}`) }] });
  expect(act).not.toHaveBeenCalled();
});
