/*
 * Checks which path a link to a file leads to, with `desktopAPI` stubbed so that no real disk is
 * asked.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { resolveFileLink } from './file-link.ts';

afterEach(() => void vi.unstubAllGlobals());

it('opens a file that lies where the agent says without a search through all folders below', async () => {
  // Never settles, so a resolver that waited for the search would run into the time limit of the
  // test.
  const searchFiles = () => new Promise(() => undefined);
  vi.stubGlobal('desktopAPI', { statFile: async () => ({ size: 1, mtime: 1 }), searchFiles });
  expect(await resolveFileLink('./a.md', '/work')).toEqual({ path: '/work/a.md' });
});

// With two namesakes neither is preferred: the path comes back as joined with the folder, without
// `closest`.
it.each([
  ['the only one of its name', ['docs/a.md'], { path: '/work/docs/a.md', closest: 'docs/a.md' }],
  ['none of several', ['docs/a.md', 'old/a.md'], { path: '/work/a.md' }],
])('takes %s for a file that is missing there', async (_what, below, expected) => {
  const found = below.map((relativePath) => ({
    type: 'file',
    name: 'a.md',
    path: `/work/${relativePath}`,
    relativePath,
  }));
  vi.stubGlobal('desktopAPI', { statFile: async () => null, searchFiles: async () => found });
  expect(await resolveFileLink('a.md', '/work')).toEqual(expected);
});
