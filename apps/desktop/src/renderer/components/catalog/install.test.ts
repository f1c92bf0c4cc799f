/*
 * Checks what a workspace is left with when saving a connector's token fails once and the user
 * tries again. A stubbed `desktopAPI` keeps the sources in a map, so each case can compare the
 * final slugs and tokens.
 */
import type { ToolCatalogEntry } from '@velto/shared/catalog/types';
import { afterEach, expect, it, vi } from 'vitest';
import { CatalogInstaller } from './install.ts';

const VAULT: ToolCatalogEntry = {
  id: 'vault',
  slug: 'vault',
  name: 'Vault',
  tagline: 'Keeps things',
  category: 'Work',
  mcp: { transport: 'http', url: 'https://vault.test/mcp', authType: 'bearer' },
};

afterEach(() => void vi.unstubAllGlobals());

// The same name reuses the first connector; a new name in the same dialog replaces it; a new name
// in a later dialog leaves it beside the new one, still without a token.
it.each([
  { name: 'Vault', dialogId: 'first', left: { Vault: 'key' } },
  { name: 'Safe', dialogId: 'first', left: { Safe: 'key' } },
  { name: 'Safe', dialogId: 'later', left: { Vault: null, Safe: 'key' } },
])('a second try as $name in the $dialogId dialog leaves $left', async ({ name, dialogId, left }) => {
  // From slug to saved token, where `null` means created but without a token.
  const tokens = new Map<string, string | null>();
  vi.stubGlobal('desktopAPI', {
    getLogoUrl: async () => null,
    getSources: async () => [...tokens.keys()].map((slug) => ({ config: { slug } })),
    async createSource(_workspaceId: string, source: { name: string }) {
      // A needless second connector would appear as `Vault-2` and fail the comparison.
      const slug = tokens.has(source.name) ? `${source.name}-2` : source.name;
      tokens.set(slug, null);
      return { slug };
    },
    deleteSource: async (_workspaceId: string, slug: string) => tokens.delete(slug),
    saveSourceCredentials: vi
      .fn(async (_workspaceId: string, slug: string, token: string) => tokens.set(slug, token))
      .mockRejectedValueOnce(new Error('The disk is full')),
  });
  const installer = new CatalogInstaller('w');
  await expect(installer.install(VAULT, 'Vault', { token: 'key' }, 'first')).rejects.toThrow('The disk is full');
  // The blanks around the key check that it is trimmed before it is saved.
  await installer.install(VAULT, name, { token: ' key ' }, dialogId);
  expect(Object.fromEntries(tokens)).toEqual(left);
});
