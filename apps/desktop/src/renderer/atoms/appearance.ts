import { persistedAtom } from './persisted.ts';

/** By workspace id. A workspace without an entry takes a hue from its id. */
export type WorkspaceAvatarColors = Record<string, string>;

export const workspaceAvatarColorsAtom = persistedAtom<WorkspaceAvatarColors>('workspace-avatar-colors', {});
export const showBackgroundFinishedChipAtom = persistedAtom('show-background-finished-chip', true);
