/*
 * Keeps a workspace's folders, and which file belongs to which, in localStorage, shared through
 * one atom per key. A change reads the stored state anew, derives the next one and sets the atom,
 * which writes it back. When that write fails, the state is held in memory and later reads take it
 * from there. Changes made in other windows arrive as storage events and go through the same
 * reading.
 */
import { isRecord } from '@velto/shared/utils/is-record';
import { useAtom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { atomWithStorage } from 'jotai/utils';
import { useMemo } from 'react';

export interface FileFolder {
  id: string;
  name: string;
}

interface FolderStore {
  folders: FileFolder[];
  /** From a file's path to its folder's id. */
  assignments: Record<string, string>;
}

export interface UseFileFolders extends FolderStore {
  createFolder: (name: string) => string;
  renameFolder: (id: string, name: string) => void;
  deleteFolder: (id: string) => void;
  /** Null takes the files out of their folders. */
  assign: (paths: readonly string[], folderId: string | null) => void;
  folderOf: (path: string) => string | undefined;
}

const EMPTY: FolderStore = { folders: [], assignments: {} };
const NO_WORKSPACE = '';
const keyOf = (workspaceId: string | null): string => (workspaceId ? `velto.fileFolders.${workspaceId}` : NO_WORKSPACE);

/** What the browser's store didn't take lasts as long as the window. */
const unsaved = new Map<string, FolderStore>();

function read(key: string): FolderStore {
  try {
    // Unsaved state goes before the stored one, which is older. A missing entry gives empty
    // folders and assignments, and text that can't be parsed ends in the catch.
    const { folders, assignments } = unsaved.get(key) ?? JSON.parse(localStorage.getItem(key) ?? '{}');
    return {
      folders: Array.isArray(folders) ? folders : [],
      assignments: isRecord(assignments) ? (assignments as FolderStore['assignments']) : {},
    };
  } catch {
    return EMPTY;
  }
}

function write(key: string, store: FolderStore): void {
  // Held in memory first, so that nothing is lost if setItem throws. Once stored it must go again,
  // or it would hide what other windows write later.
  unsaved.set(key, store);
  // Without a workspace the folders stay in memory only.
  if (key === NO_WORKSPACE) return;
  try {
    localStorage.setItem(key, JSON.stringify(store));
    unsaved.delete(key);
  } catch (error) {
    console.warn('Could not store the file folders:', error);
  }
}

function followOtherWindows(key: string, onChange: (store: FolderStore) => void): () => void {
  const listener = (event: StorageEvent) => event.key === key && onChange(read(key));
  window.addEventListener('storage', listener);
  return () => window.removeEventListener('storage', listener);
}

const storage = {
  getItem: read,
  setItem: write,
  removeItem: (key: string) => write(key, EMPTY),
  subscribe: followOtherWindows,
};
/**
 * With getOnInit the first render already has the stored folders instead of EMPTY.
 */
const storeAtoms = atomFamily((key: string) => atomWithStorage(key, EMPTY, storage, { getOnInit: true }));

const without = ({ assignments }: FolderStore, isGone: (path: string, folderId: string) => boolean) =>
  Object.fromEntries(Object.entries(assignments).filter(([path, folderId]) => !isGone(path, folderId)));

/** Groups a workspace's files under names of the user's choice. On the disk every file stays where it is. */
export function useFileFolders(workspaceId: string | null): UseFileFolders {
  const key = keyOf(workspaceId);
  const [store, setStore] = useAtom(storeAtoms(key));
  return useMemo(() => {
    // From what is stored this moment: another window may have filed something that this one hasn't heard of.
    const change = (changesOf: (current: FolderStore) => Partial<FolderStore>) => {
      const current = read(key);
      setStore({ ...current, ...changesOf(current) });
    };
    return {
      ...store,
      createFolder(name) {
        // Browsers offer randomUUID only in secure contexts, hence the fallback.
        const id = crypto.randomUUID?.() ?? `f_${Date.now()}_${Math.floor(Math.random() * 1e6)}`;
        change(({ folders }) => ({ folders: [...folders, { id, name: name.trim() || 'Folder' }] }));
        return id;
      },
      renameFolder(id, name) {
        const renamed = (folder: FileFolder) => (folder.id === id ? { id, name: name.trim() } : folder);
        // A blank name changes nothing, so the folder keeps its old one.
        if (name.trim()) change(({ folders }) => ({ folders: folders.map(renamed) }));
      },
      // Folder and assignments go in one change, so no file is left pointing to a folder that is
      // gone.
      deleteFolder: (id) =>
        change((current) => ({
          folders: current.folders.filter((folder) => folder.id !== id),
          assignments: without(current, (_path, folderId) => folderId === id),
        })),
      assign(paths, folderId) {
        if (paths.length === 0) return;
        const moved = new Set(paths);
        const filed = folderId === null ? {} : Object.fromEntries(paths.map((path) => [path, folderId]));
        // Old assignments are dropped before new ones are added, which is why null needs no case
        // of its own: with a and b both in x, assigning a to null leaves only b in x.
        change((current) => ({ assignments: { ...without(current, (path) => moved.has(path)), ...filed } }));
      },
      folderOf: (path) => store.assignments[path],
    };
  }, [key, store, setStore]);
}
