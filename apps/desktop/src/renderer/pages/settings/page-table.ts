/*
 * Ties each settings subpage id to the component that shows it, and picks the entries that the
 * menus offer. The pages are imported dynamically, so a page's code isn't a static dependency of
 * this table. The Record over SettingsSubpage makes the compiler ask for an entry as soon as an id
 * is added, and each entry names the export to take from its module. Which items are offered is
 * worked out anew at each call: the flag passed on is true when the embedded server is enabled and
 * the channel for its configuration is available too.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { ComponentType } from 'react';
import type { SettingsSubpage } from '../../../shared/settings-pages.ts';
import { getSettingsItems, type SettingsMenuItem } from '../../../shared/settings-registry.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { lazyExport } from '../../lib/loaded-later.ts';

/** A page takes no properties, so that any host can mount it. */
const SETTINGS_PAGE_COMPONENTS: Readonly<Record<SettingsSubpage, ComponentType>> = {
  app: lazyExport(() => import('./app/AppSettingsPage.tsx'), 'AppSettingsPage'),
  ai: lazyExport(() => import('./ai/AiSettingsPage.tsx'), 'AiSettingsPage'),
  appearance: lazyExport(() => import('./appearance/AppearanceSettingsPage.tsx'), 'AppearanceSettingsPage'),
  input: lazyExport(() => import('./InputSettingsPage.tsx'), 'InputSettingsPage'),
  workspace: lazyExport(() => import('./workspace/WorkspaceSettingsPage.tsx'), 'WorkspaceSettingsPage'),
  permissions: lazyExport(() => import('./permissions/PermissionsSettingsPage.tsx'), 'PermissionsSettingsPage'),
  statuses: lazyExport(() => import('./workspace/StatusesSettingsPage.tsx'), 'StatusesSettingsPage'),
  labels: lazyExport(() => import('./workspace/LabelsSettingsPage.tsx'), 'LabelsSettingsPage'),
  messaging: lazyExport(() => import('./messaging/MessagingSettingsPage.tsx'), 'MessagingSettingsPage'),
  triggers: lazyExport(
    () => import('../../components/automations/triggers/TriggersSettingsPage.tsx'),
    'TriggersSettingsPage',
  ),
  server: lazyExport(() => import('./server/ServerSettingsPage.tsx'), 'ServerSettingsPage'),
  shortcuts: lazyExport(() => import('./ShortcutsPage.tsx'), 'ShortcutsPage'),
  preferences: lazyExport(() => import('./preferences/PreferencesPage.tsx'), 'PreferencesPage'),
  whatsNew: lazyExport(() => import('./whats-new/WhatsNewPage.tsx'), 'WhatsNewPage'),
};

/**
 * Hands out the same component object at each call, since the table is built once when the module
 * loads. React tells component types apart by identity, so wrapping the import here instead would
 * remount the page and lose its state.
 */
export const getSettingsPageComponent = (id: SettingsSubpage): ComponentType => SETTINGS_PAGE_COMPONENTS[id];

/** What the navigator and the menus list. */
export const getOfferedSettingsItems = (): SettingsMenuItem[] =>
  getSettingsItems(
    desktopApi().isEmbeddedServerEnabled() && desktopApi().isChannelAvailable(RPC_CHANNELS.settings.GET_SERVER_CONFIG),
  );
