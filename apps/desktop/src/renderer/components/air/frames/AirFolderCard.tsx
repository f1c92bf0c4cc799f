/*
 * Draws a folder on the plane as a card that can be opened, renamed and removed, and that lights
 * up while something is dragged over its middle. The drag is read from the plane's live and boxes
 * state, and opening writes folderId to the same store. Names and contents change through the air
 * context. The removal menu needs nothing from the card, so a list of folders can show it too.
 */
import type { AirFolder } from '@velto/shared/air/spec';
import { cn, DropdownMenuLabel, IconButton, PopupMenu, StyledDropdownMenuItem as Item } from '@velto/ui';
import { Folder, FolderOpen, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAir } from '../air-context.ts';
import { CONTROL_MARKS } from '../node/control-marks.ts';
import { FOLDER_SIZE } from '../plane/cards.ts';
import { usePlaneState, usePlaneValue } from '../plane/plane-state.ts';
import { folderUnder } from './folder-under.ts';
import { NameField } from './NameField.tsx';

/** Asks first, and for a folder with contents where they go: removing one never loses a block. */
export function FolderRemoval({ folder }: { folder: AirFolder }) {
  const { t } = useTranslation();
  const air = useAir();
  const isEmpty = folder.blockIds.length === 0;
  // An empty folder has nothing to move, so no destinations are offered and the first item merely
  // confirms.
  const others = isEmpty ? [] : (air.canvas.folders ?? []).filter(({ id }) => id !== folder.id);
  // The first item calls this without a destination, and the contents then belong to no folder,
  // which is the top level.
  const remove = (moveTo?: string) =>
    air.asOneStep(() => {
      // The contents move out before the folder goes, because its blockIds are what tells which
      // blocks they are.
      air.moveFolderContents(folder.id, moveTo);
      air.removeFolder(folder.id);
    });
  return (
    <PopupMenu trigger={<IconButton icon={<Trash2 />} label={t('air.folders.remove')} tooltip={false} />}>
      {!isEmpty && <DropdownMenuLabel>{t('air.folders.removeWhere')}</DropdownMenuLabel>}
      <Item onClick={() => remove()}>{t(isEmpty ? 'air.folders.confirmRemove' : 'air.folders.none')}</Item>
      {others.map(({ id, name }) => (
        <Item key={id} onClick={() => remove(id)}>
          {name.trim() || t('air.folders.untitled')}
        </Item>
      ))}
      <Item>{t('common.cancel')}</Item>
    </PopupMenu>
  );
}

export function AirFolderCard({ folder }: { folder: AirFolder }) {
  const { t } = useTranslation();
  const air = useAir();
  const { store, folderId } = usePlaneState();
  const [isRenaming, setRenaming] = useState(false);
  // Only the first key of live counts, so when several cards move together the first one decides
  // which folder lights up.
  const [draggedId = ''] = usePlaneValue((state) => state.live).keys();
  const dragged = usePlaneValue((state) => state.boxes).get(draggedId);
  // A folder that is dragged covers its own middle, so it must not light up for itself. The match
  // is by identity: the folder passed in has to be the very object in the canvas, not a copy.
  const isHovered = draggedId !== folder.id && folderUnder(air.canvas.folders ?? [], dragged) === folder;
  const enter = () => store.set(folderId, folder.id);
  return (
    <div
      className={cn(
        'group flex flex-col rounded-xl border p-3',
        isHovered ? 'border-accent bg-accent/6 text-accent-ink' : 'bg-paper border-line-strong hover:border-line-focus',
      )}
      style={FOLDER_SIZE}
      onDoubleClick={enter}
    >
      <div className="flex flex-1 items-start justify-between">
        {isHovered ? <FolderOpen /> : <Folder className="text-faint" />}
        <div
          {...CONTROL_MARKS}
          data-touch-reveal
          className="flex opacity-0 group-hover:opacity-100 focus-within:opacity-100"
        >
          <IconButton icon={<FolderOpen />} label={t('air.folders.open')} onClick={enter} />
          <IconButton icon={<Pencil />} label={t('air.folders.rename')} onClick={() => setRenaming(true)} />
          <FolderRemoval folder={folder} />
        </div>
      </div>
      {isRenaming ? (
        <NameField
          name={folder.name}
          placeholder={t('air.folders.namePlaceholder')}
          onRename={(name) => air.renameFolder(folder.id, name)}
          onDone={() => setRenaming(false)}
        />
      ) : (
        <p className="truncate font-semibold">{folder.name.trim() || t('air.folders.untitled')}</p>
      )}
      <p className="text-faint text-sm">{t('air.folders.count', { count: folder.blockIds.length })}</p>
    </div>
  );
}
