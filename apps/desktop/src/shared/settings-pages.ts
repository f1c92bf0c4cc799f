/** Ids of the settings pages, in the order in which the settings navigator lists them. */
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
