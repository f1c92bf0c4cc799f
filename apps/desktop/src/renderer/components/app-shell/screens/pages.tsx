/*
 * Maps what a route opens to the component that a panel shows for it. The settings, start and chat
 * pages are imported along with the table, the others by loaders of their own. Lookups leave out a
 * page whose channel the server lacks, so callers have to be ready for no result.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { ComponentType } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { lazyExport } from '../../../lib/loaded-later.ts';
import type { PageId, PageProps } from '../../../lib/navigation/page-id.ts';
import { ChatPage } from '../../../pages/ChatPage.tsx';
import { SettingsPanel } from '../../../pages/settings/SettingsPanel.tsx';
import { StartPage } from '../../../pages/StartPage.tsx';

/**
 * The id binds the page to the props of its own kind of route. To add a page, give its id a row in
 * the table.
 */
interface PageRow<Id extends PageId> {
  /** Draws its own `PanelHeader`. Another item gets a page of its own, so no state leaks between them. */
  Page: ComponentType<PageProps<Id>>;
  /** A server that doesn't serve this channel has no such page. */
  channel?: string;
}

/** What a panel shows, by what its route opens. */
const PAGES: { [Id in PageId]?: PageRow<Id> } = {
  settings: { Page: SettingsPanel },
  start: { Page: StartPage },
  session: { Page: ChatPage },
  source: { Page: lazyExport(() => import('../../../pages/source/SourceInfoPage.tsx'), 'SourceInfoPage') },
  skill: { Page: lazyExport(() => import('../../../pages/SkillInfoPage.tsx'), 'SkillInfoPage') },
  colleague: { Page: lazyExport(() => import('../../../pages/ColleagueInfoPage.tsx'), 'ColleagueInfoPage') },
  project: { Page: lazyExport(() => import('../../../pages/project/ProjectInfoPage.tsx'), 'ProjectInfoPage') },
  catalog: { Page: lazyExport(() => import('../../../pages/CatalogPage.tsx'), 'CatalogPage') },
  file: { Page: lazyExport(() => import('../../../pages/FilePage.tsx'), 'FilePage') },
  board: {
    Page: lazyExport(() => import('../../kanban/KanbanBoardContainer.tsx'), 'KanbanBoardContainer'),
    channel: RPC_CHANNELS.tasks.GET,
  },
  automation: { Page: lazyExport(() => import('../../../pages/AutomationPage.tsx'), 'AutomationPage') },
  flow: { Page: lazyExport(() => import('../../../pages/FlowPage.tsx'), 'FlowPage') },
  'flow-edit': { Page: lazyExport(() => import('../../../pages/FlowEditPage.tsx'), 'FlowEditPage') },
  'flow-run': { Page: lazyExport(() => import('../../flows/runs/FlowRunPage.tsx'), 'FlowRunPage') },
  terminal: {
    Page: lazyExport(() => import('../../../pages/TerminalPage.tsx'), 'TerminalPage'),
    channel: RPC_CHANNELS.terminal.CREATE,
  },
};

/**
 * Undefined has two causes that the caller can't tell apart: an id without a row, and a row whose
 * channel isn't available.
 */
export function findPage(id: PageId): PageRow<PageId> | undefined {
  // The table is partial, so the cast keeps undefined as a possible result.
  const row = PAGES[id] as PageRow<PageId> | undefined;
  // A missing row has no channel either, so it takes the second branch and is returned as
  // undefined.
  return row?.channel && !desktopApi().isChannelAvailable(row.channel) ? undefined : row;
}

/**
 * Goes through the same lookup as the drawing of a page, so the two can't disagree about what is
 * available.
 */
export const hasPage = (id: PageId): boolean => findPage(id) !== undefined;
