import { expect, test } from 'vitest';
import { getEditConfig } from './edit-config.ts';

// A workspace's folder is named after the workspace, which may be called "Skills".
test.each(['/w/notes', '/w/skills'])('a new skill for the workspace in %s goes to its folder of skills', (root) => {
  expect(getEditConfig('add-skill', root).context.filePath).toBe(`${root}/skills`);
});
