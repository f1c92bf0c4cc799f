import type { FileAttachment } from '@velto/shared/config/types';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { withoutSecondCopy } from '../../../lib/drafts/drafts.ts';

/** Any model can read these, and a long one is on its way to the server for some time. */
const isSurelyRead = ({ text, mimeType, size }: FileAttachment): boolean =>
  // A file that comes back with its draft counts as text when nobody knows its kind.
  size > 0 && (text?.includes('\0') === false || /^image\/(?:png|jpeg|gif|webp)$/.test(mimeType));

/** Sending it tells the same, only later. */
async function check(attachment: FileAttachment): Promise<string | null> {
  try {
    return await desktopApi().checkAttachment(withoutSecondCopy(attachment));
  } catch {
    return null;
  }
}

/** By the file's path, what its user has to know before it is sent. */
function useNotes(attachments: readonly FileAttachment[]): ReadonlyMap<string, string> {
  const [notes, setNotes] = useState<ReadonlyMap<string, string>>(new Map());
  const asked = useRef(new Set<string>());
  useEffect(() => {
    for (const attachment of attachments) {
      const { path } = attachment;
      if (asked.current.has(path) || isSurelyRead(attachment)) continue;
      asked.current.add(path);
      void check(attachment).then((note) => note && setNotes((known) => new Map(known).set(path, note)));
    }
  }, [attachments]);
  return notes;
}

/** Says which files the model will not read. */
export function AttachmentNotes({ attachments }: { attachments: readonly FileAttachment[] }) {
  const notes = useNotes(attachments);
  const shown = attachments.flatMap(({ path }) => notes.get(path) ?? []);
  if (attachments.length === 0) return null;
  return (
    <div role="status" className="bg-info/10 max-h-24 shrink-0 overflow-y-auto">
      {shown.map((note, index) => (
        <p key={index} className="flex items-center gap-2 px-3 py-2 text-sm">
          <TriangleAlert className="text-info-ink size-3.5 shrink-0" />
          <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{translateEngineText(note)}</span>
        </p>
      ))}
    </div>
  );
}
