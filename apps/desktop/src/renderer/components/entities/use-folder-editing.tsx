/*
 * Holds the editing state of a list's folders and turns menu choices into calls on the operations
 * given. `menuOf` makes the menu for one folder; renaming there, like `startCreating`, only sets
 * `edited`, and the dialog that follows from it does the saving. Deleting bypasses that state and
 * asks first.
 */
import { Pencil, Trash2 } from 'lucide-react';
import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLatest } from '../../lib/use-latest.ts';
import { confirm } from '../ui/confirm.ts';
import { MenuEntry } from '../ui/menu-entry.tsx';
import { NameDialog } from '../ui/name-dialog.tsx';
import { showFailure } from '../ui/show-failure.ts';

interface Folder {
  id: string;
  name: string;
}

interface FolderOperations {
  create: (name: string) => Promise<unknown>;
  rename: (id: string, name: string) => Promise<unknown>;
}

/** A list that has more to ask than yes or no gives `askToRemove`. */
type Removal = { remove: (id: string) => Promise<unknown> } | { askToRemove: (folder: Folder) => void };

function FolderMenu({ onRename, onDelete }: Record<'onRename' | 'onDelete', () => void>) {
  const { t } = useTranslation();
  return (
    <>
      <MenuEntry icon={Pencil} label={t('common.rename')} onClick={onRename} />
      <MenuEntry icon={Trash2} label={t('common.delete')} variant="destructive" onClick={onDelete} />
    </>
  );
}

/** Making, renaming and deleting the folders of a list. The list draws `dialog`. */
export function useFolderEditing(operations: FolderOperations & Removal) {
  const { t } = useTranslation();
  // Read at the moment of deletion, so `menuOf` needn't depend on `operations`. Callers may pass a
  // new object on each render without rebuilding what is memoised on `menuOf`, such as the groups
  // of `useEntityFolderGroups`.
  const latest = useLatest(operations);
  // Undefined means no dialog, an empty object a new folder, and one with an `id` a rename.
  const [edited, setEdited] = useState<Partial<Folder>>();
  const menuOf = useCallback(
    ({ id, name }: Folder) => {
      const remove = async () => {
        const removal = latest();
        // `askToRemove` takes over the whole deletion, so no confirmation is shown here.
        if ('askToRemove' in removal) return removal.askToRemove({ id, name });
        const question = { title: t('list.deleteFolder', { name }), description: t('list.deleteFolderDesc') };
        const isConfirmed = await confirm({ ...question, confirmLabel: t('common.delete'), destructive: true });
        // `remove` runs only after a yes; its rejection reaches `showFailure` through the promise
        // returned here.
        return isConfirmed && removal.remove(id);
      };
      return <FolderMenu onRename={() => setEdited({ id, name })} onDelete={() => void remove().catch(showFailure)} />;
    },
    [t, latest],
  );
  const dialog = edited && (
    <NameDialog
      title={t(edited.id ? 'common.rename' : 'list.newFolder')}
      initialValue={edited.name}
      onSave={(name) => (edited.id ? operations.rename(edited.id, name) : operations.create(name))}
      onClose={() => setEdited(undefined)}
    />
  );
  // The empty object is truthy, so the dialog opens, and having no `id` it saves through `create`.
  return { dialog, menuOf, startCreating: () => setEdited({}) };
}
