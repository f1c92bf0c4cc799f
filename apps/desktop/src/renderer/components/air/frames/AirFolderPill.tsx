/*
 * Shows the name of the open folder on a button over the plane, and in its popover the top level
 * and the folders, to move between, rename, remove or add to. Which folder is open is the plane's
 * folderId, undefined at the top level. The pill and the rows both read it from there, so a choice
 * in a row shows in the pill at once.
 */
import type { AirFolder } from '@velto/shared/air/spec';
import { cn, IconButton } from '@velto/ui';
import { Check, Folder, FolderPlus, Pencil } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { useAir } from '../air-context.ts';
import { usePlaneState, usePlaneValue } from '../plane/plane-state.ts';
import { FolderRemoval } from './AirFolderCard.tsx';
import { NameField } from './NameField.tsx';

/** Without a folder it is the top level. */
function Row({ folder }: { folder?: AirFolder }) {
  const { t } = useTranslation();
  const air = useAir();
  const { store, folderId } = usePlaneState();
  // At the top level both sides are undefined, so the row without a folder gets the mark.
  const isCurrent = usePlaneValue((state) => state.folderId) === folder?.id;
  const [isRenaming, setRenaming] = useState(false);
  // The top-level row has no pencil and never gets here. For a folder the field replaces the whole
  // row, so it can't be removed or opened while its name is typed.
  if (folder && isRenaming) {
    const rename = (name: string) => air.renameFolder(folder.id, name);
    return (
      <NameField
        name={folder.name}
        placeholder={t('air.folders.namePlaceholder')}
        onRename={rename}
        onDone={() => setRenaming(false)}
      />
    );
  }
  // Choosing a row writes its folder's id, or undefined from the top-level row. The check mark is
  // made invisible rather than left out, so it keeps its space and the text doesn't shift.
  return (
    <div className="flex items-center">
      <Button variant="ghost" size="sm" className="min-w-0 flex-1 px-2" onClick={() => store.set(folderId, folder?.id)}>
        <Folder />
        <span className="flex-1 truncate text-left">
          {folder ? folder.name.trim() || t('air.folders.untitled') : t('air.folders.none')}
        </span>
        {folder?.blockIds.length}
        <Check className={cn('text-accent', !isCurrent && 'invisible')} />
      </Button>
      {folder && (
        <>
          <IconButton icon={<Pencil />} label={t('air.folders.rename')} onClick={() => setRenaming(true)} />
          <FolderRemoval folder={folder} />
        </>
      )}
    </div>
  );
}

/** Says which folder is shown, and moves between them. */
export function AirFolderPill() {
  const { t } = useTranslation();
  const { canvas, createFolder } = useAir();
  const currentId = usePlaneValue((state) => state.folderId);
  // Pressing the button only opens the field. The folder is made through the field's onRename,
  // which is createFolder.
  const [isNaming, setNaming] = useState(false);
  // An id without a folder on the canvas finds nothing, and the pill then reads as at the top
  // level.
  const current = canvas.folders?.find(({ id }) => id === currentId);
  return (
    <Popover>
      <PopoverTrigger>
        <Button variant="outline" size="sm" className="bg-popover absolute top-15 left-3">
          <Folder />
          {current ? current.name.trim() || t('air.folders.untitled') : t('air.folders.none')}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="flex flex-col p-1">
        <Row />
        {canvas.folders?.map((folder) => (
          <Row key={folder.id} folder={folder} />
        ))}
        {isNaming ? (
          <NameField
            name=""
            placeholder={t('air.folders.namePlaceholder')}
            onRename={createFolder}
            onDone={() => setNaming(false)}
          />
        ) : (
          <Button variant="ghost" size="sm" className="justify-start px-2" onClick={() => setNaming(true)}>
            <FolderPlus />
            {t('air.folders.new')}
          </Button>
        )}
      </PopoverContent>
    </Popover>
  );
}
