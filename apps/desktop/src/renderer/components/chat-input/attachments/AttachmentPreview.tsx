/*
 * Draws a row of attached files, each with a button that removes it, followed by one spinner for
 * each file still being read. A picture with a thumbnail fills its bubble; other files get an icon
 * or a small thumbnail beside their name and kind. The list itself belongs to the parent, which is
 * told only the position to remove.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import { FileTypeIcon, getFileTypeLabel, Spinner } from '@velto/ui';
import { FileAudio, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';

interface AttachmentPreviewProps {
  attachments: FileAttachment[];
  onRemove: (index: number) => void;
  /**
   * Takes the remove buttons away instead of greying them out.
   */
  disabled?: boolean;
  /** Files that are still being read. */
  loadingCount?: number;
}

const BUBBLE = 'bg-fill-1 ring-line flex h-11 min-w-11 items-center justify-center overflow-hidden rounded-md ring-1';

function Bubble({ attachment: { name, type, mimeType, thumbnailBase64 } }: { attachment: FileAttachment }) {
  // Never the file itself: anybody may have made it, and the largest and slowest ones stop the window.
  const thumbnail = thumbnailBase64 && `data:image/png;base64,${thumbnailBase64}`;
  // A picture without a thumbnail falls through to the icon and name below, like a file of another
  // kind.
  if (type === 'image' && thumbnail) {
    return (
      <div className={BUBBLE} title={name}>
        <img src={thumbnail} alt={name} className="size-11 object-cover" />
      </div>
    );
  }
  const look = 'text-faint size-6 shrink-0 stroke-[1.25]';
  const icon = type === 'audio' ? <FileAudio className={look} /> : <FileTypeIcon fileName={name} className={look} />;
  return (
    <div className={`${BUBBLE} gap-2 pr-3.5 pl-2`} title={name}>
      {thumbnail ? <img src={thumbnail} alt="" className="h-8 w-6 rounded-xs object-cover object-top" /> : icon}
      <div className="max-w-30 text-xs leading-[13px]">
        <p className="line-clamp-2 font-medium wrap-anywhere">{name}</p>
        <p className="text-faint truncate">{getFileTypeLabel(type, mimeType, name)}</p>
      </div>
    </div>
  );
}

/** Files that go with the next message. */
export function AttachmentPreview({ attachments, onRemove, disabled, loadingCount = 0 }: AttachmentPreviewProps) {
  const { t } = useTranslation();
  // Files being read count too: with none attached and one loading the sum is 1, so the row shows
  // a spinner before the first file is there.
  if (attachments.length + loadingCount === 0) return null;
  // The key joins path and position, so that one path attached twice gives two different keys.
  return (
    <ul aria-label={t('chat.attachments')} className="border-line flex shrink-0 gap-2 overflow-x-auto border-b p-3">
      {attachments.map((attachment, index) => (
        <li key={`${attachment.path}-${index}`} className="group/file relative shrink-0">
          <Bubble attachment={attachment} />
          {!disabled && (
            <button
              type="button"
              data-touch-reveal
              aria-label={t('chat.removeAttachment', { name: attachment.name })}
              className="bg-foreground text-background absolute -top-1.5 -right-1.5 grid size-5 place-items-center rounded-full opacity-0 group-hover/file:opacity-100 focus-visible:opacity-100 max-md:opacity-100"
              onClick={() => onRemove(index)}
            >
              <X className="size-3" />
            </button>
          )}
        </li>
      ))}
      {Array.from({ length: loadingCount }, (_, index) => (
        <li key={index} aria-label={t('common.loading')} className={BUBBLE}>
          <Spinner className="text-faint" />
        </li>
      ))}
    </ul>
  );
}
