/*
 * Checks how `inDisplayMode` words the same source call in each of the two modes.
 */
import { expect, it } from 'vitest';
import { inDisplayMode } from './display-mode.ts';
import type { ActivityItem } from './turns.ts';

/**
 * `toolInput` holds the intent a second time, as `_intent`. The detailed wording must drop that
 * field and list `channel` alone after the intent.
 */
const CALL: ActivityItem = {
  id: 'call',
  type: 'tool',
  status: 'completed',
  timestamp: 0,
  toolName: 'mcp__chat__send',
  toolInput: { channel: '#general', _intent: 'Greet the team' },
  toolDisplayMeta: { displayName: 'Chat', category: 'source' },
  displayName: 'Send Message',
  intent: 'Greet the team',
};

it.each([
  ['informative', 'Chat', 'Greet the team'],
  ['detailed', 'mcp__chat__send', 'Greet the team · channel: "#general"'],
] as const)('words a call of a source in the %s mode', (mode, displayName, intent) => {
  expect(inDisplayMode(CALL, mode)).toMatchObject({ displayName, intent });
});
