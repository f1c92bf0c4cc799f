/*
 * Attaches files from the computer or, where the app has its own browsers for files and media,
 * from those too. Files from the system dialog go to one callback as objects, while the browsers
 * hand over paths through shared atoms. The hidden input is always rendered, as both the plain
 * button and the menu entry open the dialog through it.
 */
import { IconButton, PopupMenu } from '@velto/ui';
import { Files, Images, Paperclip, Upload } from 'lucide-react';
import { useAtomValue, useSetAtom } from 'jotai';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { filesMediaOverlayAtom, filesMediaPickAtom, hasFilesMediaOverlayAtom } from '../../../atoms/files-media.ts';
import { MenuEntry } from '../../ui/menu-entry.tsx';

interface AttachControlProps {
  disabled?: boolean;
  onFiles: (files: File[]) => void;
  onPaths: (paths: string[]) => void;
}

export function AttachControl({ disabled, onFiles, onPaths }: AttachControlProps) {
  const { t } = useTranslation();
  const picker = useRef<HTMLInputElement>(null);
  const hasBrowsers = useAtomValue(hasFilesMediaOverlayAtom);
  const setOverlay = useSetAtom(filesMediaOverlayAtom);
  const setPick = useSetAtom(filesMediaPickAtom);
  const openDialog = () => picker.current?.click();
  const browse = (kind: 'files' | 'media') => {
    // A Jotai setter calls a function it is given to get the new value. The outer arrow makes the
    // callback itself that value; without it, the callback would run at once.
    setPick(() => (path: string) => onPaths([path]));
    // Set after the callback, so the overlay has somewhere to send a path when it appears.
    setOverlay(kind);
  };
  // As a menu trigger it has no click of its own, or the dialog would open along with the menu.
  const button = (
    <IconButton
      icon={<Paperclip />}
      label={t('chat.attachFiles')}
      disabled={disabled}
      onClick={hasBrowsers ? undefined : openDialog}
    />
  );
  return (
    <>
      {hasBrowsers ? (
        <PopupMenu trigger={button} side="top" sideOffset={8}>
          <MenuEntry icon={Upload} label={t('composer.fromComputer')} onClick={openDialog} />
          <MenuEntry icon={Files} label={t('composer.fromFiles')} onClick={() => browse('files')} />
          <MenuEntry icon={Images} label={t('composer.fromMedia')} onClick={() => browse('media')} />
        </PopupMenu>
      ) : (
        button
      )}
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // Copied into an array before the input is cleared, since clearing it empties the
          // selection.
          onFiles([...(target.files ?? [])]);
          // Otherwise the same file, chosen again, would be no change.
          target.value = '';
        }}
      />
    </>
  );
}
