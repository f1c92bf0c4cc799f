import type { EntityColor } from '../colors/types.ts';

/** A saved filter over a workspace's sessions. */
export interface ViewConfig {
  id: string;
  name: string;
  description?: string;
  color?: EntityColor;
  /** A condition over the fields of a session, such as `hasUnread == true`. */
  expression: string;
}

export interface ViewsConfig {
  version: number;
  views: ViewConfig[];
}
