/*
 * Renders the attached files in a row, with a picture for an image whose data is at hand and an
 * icon for the others, and passes a click on a remove button on to the owner.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import { IconButton } from '@velto/ui';
import { FileText, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';

interface AttachmentPreviewProps {
  attachments: FileAttachment[];
  /**
   * Gets the position in attachments rather than the name, because two files can share a name. The
   * position belongs to the list as rendered.
   */
  onRemove: (index: number) => void;
}

/** Files that go with the next message. */
export function AttachmentPreview({ attachments, onRemove }: AttachmentPreviewProps) {
  const { t } = useTranslation();
  // Without files, neither an empty labelled list nor its padding stays behind.
  if (attachments.length === 0) return null;
  return (
    <ul aria-label={t('chat.attachments')} className="flex flex-wrap gap-1.5 px-3 pt-3">
      {attachments.map(({ name, type, base64, mimeType }, index) => (
        <li
          key={`${name}-${index}`}
          className="ring-line bg-fill-1 flex h-9 max-w-52 items-center gap-2 overflow-hidden rounded-md pr-1 text-sm ring-1 ring-inset"
        >
          {type === 'image' && base64 ? (
            <img src={`data:${mimeType};base64,${base64}`} alt="" className="size-9 object-cover" />
          ) : (
            <FileText className="text-ghost ml-2.5 size-4 shrink-0" strokeWidth={1.5} />
          )}
          <span className="min-w-0 truncate" title={name}>
            {name}
          </span>
          <IconButton
            label={t('chat.removeAttachment', { name })}
            tooltip={false}
            className="size-6 [&>svg]:size-3.5"
            onClick={() => onRemove(index)}
          >
            <X />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}
