/*
 * Guards the table in `labelOf` against drift: the translator passed in returns the key itself, so
 * a tool name without an entry comes back unchanged and fails the pattern.
 */
import { TOOL_DISPLAY_NAMES } from '@velto/shared/agent/pi/tools/tool-names';
import { ENGLISH } from '@velto/shared/i18n/english';
import { expect, it } from 'vitest';
import { labelOf } from './step-label.ts';

it('reads the name of each tool of the coding agent in the language of the window', () => {
  for (const [toolName, displayName] of TOOL_DISPLAY_NAMES) {
    const step = { id: '1', type: 'tool', status: 'completed', timestamp: 0, toolName, displayName } as const;
    const key = labelOf(step, (asked) => asked);
    expect(key).toMatch(/^tool\.named\./);
    // The key goes in an array because a plain string with dots would be read as a nested path.
    expect(ENGLISH).toHaveProperty([key], displayName);
  }
});
