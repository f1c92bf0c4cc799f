/*
 * Turns the shared menu schema and a few facts into four pages of plain rows. A row holds data,
 * not a handler: its action names a kind, and whoever draws the menu has to carry it out. The root
 * page leads to the others by navigate actions, and the others lead to no further page.
 */
import { DEBUG_MENU, HELP_LINKS, ROOT_MENU } from '../../../../shared/menu-schema.ts';
import type { SettingsMenuItem, SettingsSubpage } from '../../../../shared/settings-registry.ts';
import type { ActionId } from '../../../actions/definitions.ts';

export type MobileMenuPageId = 'root' | 'settings' | 'help' | 'debug';

/**
 * The kind decides which other field exists, so a check of it narrows the type. A new kind needs a
 * branch wherever these are carried out.
 */
export type MobileMenuAction =
  | { kind: 'navigate'; to: MobileMenuPageId }
  | { kind: 'command'; id: ActionId }
  | { kind: 'settingsSubpage'; subpage: SettingsSubpage }
  | { kind: 'url'; url: string }
  | { kind: 'debug'; id: string }
  | { kind: 'about' }
  | { kind: 'update' };

export interface MobileMenuRow {
  iconName?: string;
  labelKey: string;
  action: MobileMenuAction;
}

interface MobileMenuFacts {
  isDebugMode: boolean;
  canUpdate: boolean;
  settingsItems: readonly SettingsMenuItem[];
}

const row = (iconName: string | undefined, labelKey: string, action: MobileMenuAction): MobileMenuRow => ({
  iconName,
  labelKey,
  action,
});
const command = (id: ActionId): MobileMenuAction => ({ kind: 'command', id });
const page = (to: MobileMenuPageId): MobileMenuAction => ({ kind: 'navigate', to });

/** Less than the dropdown has: a touch device brings its own editing menu and zoom, and no keyboard. */
export function buildMobileMenuPages({ isDebugMode, canUpdate, settingsItems }: MobileMenuFacts) {
  const { newChat, newWindow } = ROOT_MENU;
  const root = [
    row(newChat.icon, newChat.labelKey, command('app.newChat')),
    row(newWindow.icon, newWindow.labelKey, command('app.newWindow')),
    row('Settings', 'sidebar.settings', page('settings')),
    row('HelpCircle', 'menu.help', page('help')),
    ...(isDebugMode ? [row(DEBUG_MENU.icon, DEBUG_MENU.labelKey, page('debug'))] : []),
  ];
  const settings = [
    row('Settings', 'menu.settings', command('app.settings')),
    ...settingsItems.map(({ id, icon, labelKey }) => row(icon, labelKey, { kind: 'settingsSubpage', subpage: id })),
  ];
  const help = [
    ...HELP_LINKS.map(({ icon, labelKey, url }) => row(icon, labelKey, { kind: 'url', url })),
    ...(canUpdate ? [row('Download', 'menu.checkForUpdates', { kind: 'update' })] : []),
    row('Info', 'menu.aboutVeltoAgents', { kind: 'about' }),
  ];
  // An action becomes a list of one row and another entry an empty list, so flatMap filters and
  // converts in one step. The page is built without debug mode too, but then root has no row that
  // leads here.
  const debug = DEBUG_MENU.items.flatMap((item) =>
    item.type === 'action' ? [row(item.icon, item.labelKey, { kind: 'debug', id: item.id })] : [],
  );
  // The satisfies makes a missing page id an error, yet keeps the exact type of the rows for
  // callers.
  return {
    root: { titleKey: 'menu.title', rows: root },
    settings: { titleKey: 'sidebar.settings', rows: settings },
    help: { titleKey: 'menu.help', rows: help },
    debug: { titleKey: DEBUG_MENU.labelKey, rows: debug },
  } satisfies Record<MobileMenuPageId, unknown>;
}
