/*
 * Checks the way from a browser window's menu to the canvas card whose chat used that window. The
 * real strip is rendered with one fixed window, and a stubbed desktop API supplies the canvases.
 * The proof is the focus target that ends up held for the workspace.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { dropHeldAirFocus, heldAirFocus } from '../../lib/air/air-focus.ts';
import { BrowserTabStrip } from './BrowserTabStrip.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
// The held focus lives outside the rendered tree, so unmounting does not clear it and it has to be
// dropped separately.
afterEach(() => {
  cleanup();
  dropHeldAirFocus();
  vi.unstubAllGlobals();
});

it('leads from a window that a card of a canvas has used to that card', async () => {
  // The chat belongs to the second block, so a search that just took the group's first block would
  // fail here.
  const canvas = {
    blocks: [{ id: 'first' }, { id: 'second', sessionId: 'chat' }],
    groups: [{ id: 'node', blockIds: ['first', 'second'] }],
  };
  // The first canvas has no blocks, so the search must go on to the second one to find the card.
  vi.stubGlobal('desktopAPI', {
    isChannelAvailable: () => true,
    listAirCanvases: async () => [{ id: 'empty' }, { id: 'board' }],
    getAirCanvas: async (_workspaceId: string, id: string) => (id === 'board' ? canvas : { blocks: [] }),
  });
  // There is an owner session but no bound one and no agent in control, which gives the menu its
  // wording in the past tense and tests the fallback to the owner.
  const window = { id: 'window', title: 'News', url: 'https://news.test', ownerSessionId: 'chat' };
  render(
    <AppShellProvider value={{ activeWorkspaceId: 'home', workspaces: [] } as unknown as AppShellContextType}>
      <BrowserTabStrip instancesOverride={[window as unknown as BrowserInstanceInfo]} />
    </AppShellProvider>,
  );
  fireEvent.click(screen.getByRole('button'));
  fireEvent.click(await screen.findByText('Open Chat Which Used this Window'));
  // The group id is found through blockIds, as neither the block nor the group's own session names
  // it.
  const card = { workspaceId: 'home', canvasId: 'board', groupId: 'node', blockId: 'second' };
  // The canvases are read asynchronously after the click, so the target is awaited.
  await waitFor(() => expect(heldAirFocus('home')).toEqual(card));
});
