/** Ids of the settings pages, in the order in which menus list them. */
export const VALID_SETTINGS_SUBPAGES = [
  'app',
  'ai',
  'appearance',
  'input',
  'workspace',
  'permissions',
  'statuses',
  'labels',
  'messaging',
  'triggers',
  'server',
  'shortcuts',
  'preferences',
  'whatsNew',
] as const;

export type SettingsSubpage = (typeof VALID_SETTINGS_SUBPAGES)[number];

export function isValidSettingsSubpage(value: string): value is SettingsSubpage {
  return (VALID_SETTINGS_SUBPAGES as readonly string[]).includes(value);
}

export type SettingsScope = 'app' | 'workspace';

export const WORKSPACE_SETTINGS_PAGES: readonly SettingsSubpage[] = [
  'workspace',
  'statuses',
  'labels',
  'messaging',
  'triggers',
  'ai',
  'permissions',
];

export const APP_SETTINGS_PAGES: readonly SettingsSubpage[] = [
  'app',
  'ai',
  'appearance',
  'input',
  'permissions',
  'shortcuts',
  'preferences',
  'server',
  'whatsNew',
];

/** Pages that edit the application's defaults in one scope, and the workspace's overrides in the other. */
export const HYBRID_SETTINGS_PAGES: readonly SettingsSubpage[] = ['ai', 'permissions'];

export const getSettingsPagesForScope = (scope: SettingsScope): readonly SettingsSubpage[] =>
  scope === 'workspace' ? WORKSPACE_SETTINGS_PAGES : APP_SETTINGS_PAGES;

/** A page of both scopes stays in the one from which the user came; every other shows in its own. */
export function resolveSettingsScope(id: SettingsSubpage | null | undefined, remembered: SettingsScope): SettingsScope {
  if (!id || HYBRID_SETTINGS_PAGES.includes(id)) return remembered;
  return WORKSPACE_SETTINGS_PAGES.includes(id) ? 'workspace' : 'app';
}
