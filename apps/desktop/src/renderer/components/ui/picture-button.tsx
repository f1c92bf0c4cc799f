/*
 * Opens the system's file dialog from an icon button and hands the chosen image on as a string.
 * The visible button clicks a hidden file input, whose change event starts the reading; the button
 * is disabled until that ends.
 */
import { IconButton } from '@velto/ui';
import { ImagePlus } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from './toaster.tsx';

interface PictureButtonProps {
  label: string;
  className?: string;
  /** Makes a data URL of the chosen file. */
  read: (file: File) => Promise<string>;
  onChange: (picture: string) => void;
}

/** The page's own file field: the picture is on this machine, wherever the workspace is. */
export function PictureButton({ label, className, read, onChange }: PictureButtonProps) {
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  const take = async (file: File) => {
    setBusy(true);
    // A failed read shows a toast and yields undefined, so the caller is not called and keeps its
    // picture.
    const picture = await read(file).catch(() => void toast.error(t('air.cover.unreadable')));
    setBusy(false);
    if (picture) onChange(picture);
  };
  return (
    <>
      <IconButton
        icon={<ImagePlus />}
        label={label}
        disabled={isBusy}
        className={className}
        onClick={() => field.current?.click()}
      />
      <input
        ref={field}
        hidden
        type="file"
        accept="image/*"
        onChange={({ target }) => {
          if (target.files?.[0]) void take(target.files[0]);
          // Emptied after the file is taken out, so that choosing the same file again still fires
          // a change event.
          target.value = '';
        }}
      />
    </>
  );
}
