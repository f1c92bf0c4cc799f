/*
 * Sends a stored value through both functions, so reading a level and filtering by it are checked
 * together.
 */
import { expect, it } from 'vitest';
import { asExperienceLevel, sidebarAtLevel } from './experience-levels.ts';

const items = ['section:a', 'nav:sources:mcp', 'nav:files', 'section:b', 'separator', 'nav:automations:x'].map(
  (id) => ({ id, type: id.split(':')[0] }),
);

// The string '300' falls back to level 100, where `section:b` has only a separator left below it.
it.each([
  [300, 'section:a nav:sources:mcp nav:files section:b separator nav:automations:x'],
  ['300', 'section:a nav:sources:mcp nav:files separator'],
])('shows at the stored level %j: %s', (stored, expected) => {
  expect(sidebarAtLevel(items, asExperienceLevel(stored)).map(({ id }) => id)).toEqual(expected.split(' '));
});
