/*
 * Gives each settings page the keys of its label and description, and an icon for menus and the
 * settings navigator. The pages come from `VALID_SETTINGS_SUBPAGES`, so their ids and order are
 * set there. `getSettingsItems` filters them and adds the icon, and `getSettingsPage` looks one up
 * by id.
 */
import { type SettingsSubpage, VALID_SETTINGS_SUBPAGES } from './settings-pages.ts';

export { type SettingsSubpage } from './settings-pages.ts';

export interface SettingsPageDefinition {
  id: SettingsSubpage;
  labelKey: string;
  descriptionKey: string;
}

export interface SettingsMenuItem extends SettingsPageDefinition {
  icon: string;
}

/**
 * The `Record` type makes a new page without an icon a compile error.
 */
export const SETTINGS_ICONS: Readonly<Record<SettingsSubpage, string>> = {
  app: 'ToggleRight',
  ai: 'Sparkles',
  appearance: 'Palette',
  input: 'Keyboard',
  workspace: 'Building2',
  permissions: 'ShieldCheck',
  statuses: 'CircleDashed',
  labels: 'Tag',
  messaging: 'MessageSquare',
  triggers: 'Antenna',
  server: 'Server',
  shortcuts: 'Keyboard',
  preferences: 'UserCircle',
  whatsNew: 'FileText',
};

/** In the order in which menus list them. */
export const SETTINGS_PAGES: readonly SettingsPageDefinition[] = VALID_SETTINGS_SUBPAGES.map((id) => ({
  id,
  labelKey: `settings.${id}.title`,
  descriptionKey: `settings.${id}.description`,
}));

/** What menus and the settings navigator show; the server's page only where a server can be offered to others. */
export function getSettingsItems(isEmbeddedServerEnabled: boolean): SettingsMenuItem[] {
  const pages = SETTINGS_PAGES.filter(({ id }) => id !== 'server' || isEmbeddedServerEnabled);
  // Each page is copied, so the shared entries of `SETTINGS_PAGES` stay unchanged.
  return pages.map((page) => ({ ...page, icon: SETTINGS_ICONS[page.id] }));
}

export function getSettingsPage(id: SettingsSubpage): SettingsPageDefinition {
  const page = SETTINGS_PAGES.find((candidate) => candidate.id === id);
  // Reached only by an id that got past the type, since the list is made from the same ids.
  if (!page) throw new Error(`Unknown settings page: ${id}`);
  return page;
}
