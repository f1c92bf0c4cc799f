import type { Workspace } from '@velto/shared/config/types';
import { atom } from 'jotai';
import type { SettingsScope } from '../../shared/settings-pages.ts';
import { projectsAtom } from './entities/workspace-entities.ts';

/** Set by the sidebar's two settings entries. The window's address keeps it. */
export const settingsScopeAtom = atom<SettingsScope>('app');

const chosenProjectIdAtom = atom<string | null>(null);
/**
 * Narrows the list of chats to a project, and names it. Every sidebar entry clears it, and so does the project's end:
 * another window may delete it, and "All chats" would stand over an empty list.
 */
export const scopedProjectIdAtom = atom(
  (get) => get(projectsAtom).find(({ config }) => config.id === get(chosenProjectIdAtom))?.config.id ?? null,
  (_get, set, projectId: string | null) => set(chosenProjectIdAtom, projectId),
);

export const shortcutsDialogOpenAtom = atom(false);

/** Opens the wizard of connections. Without a slug, "edit" and "reauth" mean the one that new chats use. */
export const connectionWizardAtom = atom<{ kind: 'add' | 'edit' | 'reauth'; slug?: string } | null>(null);
/** Asks for a project's name: without a project, that of a new one. */
export const projectNamingAtom = atom<{ project?: { slug: string; name: string } } | null>(null);
export const newLabelAtom = atom<{ parentId?: string; name?: string; onCreated?: (labelId: string) => void } | null>(
  null,
);

/** Set to add a workspace, or to give a remote one whose server is gone a new address. */
export const workspaceCreationAtom = atom<{ reconnectWorkspace?: Workspace } | null>(null);

export type SendResourceType = 'source' | 'skill' | 'automation';

export interface SendResourceRequest {
  resourceType: SendResourceType;
  resourceIds: string[];
  /** What the dialog and its toasts call them. */
  resourceLabel: string;
}

export const sendResourceAtom = atom<SendResourceRequest | null>(null);

export interface ProjectDeletionTarget {
  id: string;
  slug: string;
  name: string;
}

/** Any screen may ask; the shell then asks the user what becomes of the chats. */
export const projectDeletionAtom = atom<ProjectDeletionTarget | null>(null);
export const folderDeletionAtom = atom<{ id: string; name: string } | null>(null);
