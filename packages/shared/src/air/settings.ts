import type { PermissionMode } from '../permissions/mode-types.ts';

/** What a block is run with. What follows it in its chat or process takes it over. */
export interface AirBlockSettings {
  model?: string;
  llmConnection?: string;
  permissionMode?: PermissionMode;
  sources?: string[];
}

const SETTINGS: { readonly [Name in keyof AirBlockSettings]-?: true } = {
  model: true,
  llmConnection: true,
  permissionMode: true,
  sources: true,
};

/** Of a block, or of what an agent sent: only these, those that are unset too. */
export const settingsOf = (record: AirBlockSettings): AirBlockSettings =>
  Object.fromEntries(Object.keys(SETTINGS).map((name) => [name, record[name as keyof AirBlockSettings]]));
