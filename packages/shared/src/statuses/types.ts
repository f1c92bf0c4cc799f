import type { EntityColor } from '../colors/types.ts';

/** Open statuses make up the inbox, closed ones the completed list. */
export type StatusCategory = 'open' | 'closed';

export interface StatusConfig {
  id: string;
  label: string;
  /** When absent, `getDefaultStatusColor` decides. */
  color?: EntityColor;
  /** An emoji, a web address, or the name of an image in `statuses/icons`. */
  icon?: string;
  category: StatusCategory;
  /** Can't be deleted, nor change its category. */
  isFixed: boolean;
  /** Can be changed, but not deleted. */
  isDefault: boolean;
  order: number;
}

/** `statuses/config.json` of a workspace. */
export interface WorkspaceStatusConfig {
  version: number;
  statuses: StatusConfig[];
  defaultStatusId: string;
}
