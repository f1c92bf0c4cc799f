/*
 * Sorts the items of a list into its folders and returns the groups together with what acts on
 * them: collapsing, filing and editing. The folders come from the caller's `folderStore` or else
 * from one built for `folderKind`, and the same store feeds `useFolderEditing`, so the header
 * menus act on the folders shown. Membership is turned round into a map from member to folder,
 * from which the groups are built in folder order, with unfiled items last.
 */
import type { EntityFolderKind, LoadedEntityFolder } from '@velto/shared/folders/types';
import { Folder } from 'lucide-react';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { useStoredState } from '../../hooks/use-stored-state.ts';
import { useEntityFolders } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { KEYS } from '../../lib/storage.ts';
import { toggled } from '../../lib/toggled.ts';
import type { EntityListGroup } from '../ui/entity/entity-list.tsx';
import { showFailure } from '../ui/show-failure.ts';
import { useFolderEditing } from './use-folder-editing.tsx';

/** Where the folders of a list are kept. */
export interface FolderStore {
  kind: string;
  folders: readonly LoadedEntityFolder[];
  create: (name: string) => Promise<unknown>;
  rename: (id: string, name: string) => Promise<unknown>;
  remove: (id: string) => Promise<unknown>;
  file: (memberId: string, folderId: string | null) => Promise<unknown>;
}

function useEntityFolderStore(workspaceId: string, folderKind?: EntityFolderKind): FolderStore {
  // This hook runs even when the caller brings its own store, since hooks can't be called
  // conditionally. Without a `folderKind` the kind is 'source', but `useEntityFolders` then gets
  // undefined as its workspace.
  const kind = folderKind ?? 'source';
  return {
    kind,
    folders: useEntityFolders(folderKind && workspaceId, kind).entityFolders,
    create: (name) => desktopApi().createEntityFolder(workspaceId, kind, { name }),
    rename: (id, name) => desktopApi().updateEntityFolder(workspaceId, kind, id, { name }),
    remove: (id) => desktopApi().deleteEntityFolder(workspaceId, kind, id),
    file: (memberId, folderId) => desktopApi().setEntityFolderMember(workspaceId, kind, memberId, folderId),
  };
}

interface Options<Item> {
  items: readonly Item[];
  getId: (item: Item) => string;
  workspaceId?: string;
  folderKind?: EntityFolderKind;
  folderStore?: FolderStore;
}

/** The entities of a panel in the folders of their kind; no groups while there is no folder. */
export function useEntityFolderGroups<Item>({
  items,
  getId,
  workspaceId = '',
  folderKind,
  folderStore,
}: Options<Item>) {
  const { t } = useTranslation();
  const ofKind = useEntityFolderStore(workspaceId, folderKind);
  const store = folderStore ?? ofKind;
  const { kind, folders } = store;
  // Separates lists that share one storage key: workspace "w1" with projects gives
  // "ws=w1|entities=project".
  const scope = `ws=${workspaceId}|entities=${kind}`;
  const [collapsedIds, setCollapsedIds] = useStoredState<string[]>(KEYS.collapsedSessionGroups, [], scope);
  const collapsed = useMemo(() => new Set(collapsedIds), [collapsedIds]);
  const editing = useFolderEditing(store);
  const { menuOf } = editing;
  // If two folders list the same member, the later folder wins, because a later pair overwrites an
  // earlier one in the `Map`.
  const folderIdOf = useMemo(
    () => new Map(folders.flatMap(({ id, memberIds }) => memberIds.map((member) => [member, id] as const))),
    [folders],
  );

  const groups = useMemo((): EntityListGroup<Item>[] | undefined => {
    if (folders.length === 0) return undefined;
    // The empty string is the key for items in no folder, so no folder may have it as its id.
    const members = Map.groupBy(items, (item) => folderIdOf.get(getId(item)) ?? '');
    const filed = folders.map((folder) => {
      // A folder without items still gets a group. The count is taken before collapsing: a closed
      // folder with 3 items passes `items: []`, yet has `collapsedCount` 3 and the label "3".
      const own = members.get(folder.id) ?? [];
      return {
        key: folder.id,
        dropId: folder.id,
        label: folder.name,
        icon: <Folder className="size-3.5 shrink-0" />,
        container: true,
        collapsible: true,
        countLabel: own.length > 0 ? String(own.length) : t('list.emptyFolder'),
        headerMenu: menuOf(folder),
        ...(collapsed.has(folder.id) ? { items: [], collapsedCount: own.length } : { items: own }),
      };
    });
    // Added whenever there is a folder, even with nothing unfiled, so the group with the empty
    // `dropId` is always there beside the folders.
    return [...filed, { key: '', dropId: '', label: t('sessionMenu.noFolder'), items: members.get('') ?? [] }];
  }, [items, getId, folders, folderIdOf, collapsed, menuOf, t]);

  const toggle = (key: string) => setCollapsedIds(toggled(collapsedIds, key));
  const file = (item: Item, folderId: string | null) => void store.file(getId(item), folderId).catch(showFailure);
  return { folders, folderIdOf, groups, collapsed, toggle, file, editing };
}
