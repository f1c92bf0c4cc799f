/*
 * Checks that an added skill shows as added at once, and can be had again after it was listed by
 * the workspace and then deleted. The browser is rendered with a stubbed catalog, and the
 * workspace's list is played by the keys passed on each render.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { SkillCatalogEntry } from '@velto/shared/catalog/types';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { CatalogBrowser } from './CatalogBrowser.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

it('offers a skill again that was added here and then deleted', async () => {
  const writer: SkillCatalogEntry = {
    id: 'writer',
    slug: 'writer',
    name: 'Writer',
    tagline: 'Writes',
    category: 'Work',
    skill: { name: 'Writer', description: 'Writes' },
    content: '',
  };
  // Both reads return the same skill, so the refresh cannot change what is on screen.
  const getCatalog = async () => ({ skills: [writer] });
  vi.stubGlobal('desktopAPI', { getCatalog, refreshCatalog: getCatalog });
  // onAdd reports success without touching the keys, so the mark after adding can come from the
  // browser's own memory alone.
  const withSkills = (...slugs: string[]) => (
    <AppShellProvider value={{} as AppShellContextType}>
      <CatalogBrowser hideHeader domain="skills" existingKeys={new Set(slugs)} onAdd={async () => true} />
    </AppShellProvider>
  );
  const { rerender } = render(withSkills());
  fireEvent.click((await screen.findAllByLabelText('Add Writer'))[0]!);
  fireEvent.click(await screen.findByRole('button', { name: 'Add' }));
  // Appears while the workspace lists nothing yet.
  await screen.findAllByLabelText('Added Writer');
  // The first render lets the workspace list the skill, at which point the browser must forget its
  // own note. The second takes it away again, as a deletion would.
  rerender(withSkills('writer'));
  rerender(withSkills());
  // If the note had outlived the listing, the skill would still show as added here.
  expect(screen.queryAllByLabelText('Added Writer')).toEqual([]);
});
