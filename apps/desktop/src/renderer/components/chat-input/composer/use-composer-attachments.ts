/*
 * Keeps the list of attached files and the ways into it. Picker, paste and drop all end in `add`,
 * which checks sizes, reads the files and appends them. What the user changes goes through
 * `change`, which also tells the owner, while stored files arrive through `reload` and are only
 * shown. Since reading takes time, both look at the `latest` ref and not at the list of the render
 * that they began in.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { reportError } from '../../../lib/error-reporter.ts';
import { toast } from '../../ui/toaster.tsx';
import { MAX_ATTACHMENT_SIZE, readFileAttachment } from './file-attachments.ts';
import type { FreeFormInputProps } from './FreeFormInput.tsx';

type Options = Pick<FreeFormInputProps, 'disabled' | 'loadAttachments' | 'onAttachmentsChange' | 'sessionId'>;

/** The files of the next message: picked, pasted or dropped. */
export function useComposerAttachments({ disabled, loadAttachments, onAttachmentsChange, sessionId }: Options) {
  const { t } = useTranslation();
  const [attachments, setAttachments] = useState<FileAttachment[]>([]);
  const [isDragOver, setDragOver] = useState(false);
  const picker = useRef<HTMLInputElement>(null);
  const latest = useRef(attachments);

  // The ref is set at once, the state only with the next render, so two changes in a row build on
  // each other.
  const show = useCallback((next: FileAttachment[]) => {
    latest.current = next;
    setAttachments(next);
  }, []);
  const change = (next: FileAttachment[]) => {
    show(next);
    onAttachmentsChange?.(next);
  };

  const load = useRef(loadAttachments);
  const lastLoad = useRef(0);
  const reload = useCallback(() => {
    const before = latest.current;
    // Of two loads that overlap, only the one begun last may show its files. The list is compared
    // by identity, which works because adding and removing build new arrays.
    const thisLoad = ++lastLoad.current;
    load.current?.().then((stored) => {
      // What the user attached meanwhile is newer.
      if (thisLoad === lastLoad.current && latest.current === before) show(stored);
    }, reportError);
  }, [show]);
  useEffect(reload, [sessionId, reload]);

  const add = async (files: File[]) => {
    if (disabled) return;
    const accepted = files.filter(({ size }) => size <= MAX_ATTACHMENT_SIZE);
    for (const { name } of files.filter((file) => !accepted.includes(file))) {
      toast.error(t('chat.fileTooLarge', { name }));
    }
    const read = await Promise.allSettled(accepted.map(readFileAttachment));
    // Results keep the order of `accepted`, so the index finds the name. One unreadable file
    // doesn't cost the others.
    for (const [index, result] of read.entries()) {
      if (result.status === 'rejected') toast.error(t('chat.fileUnreadable', { name: accepted[index]?.name }));
    }
    const added = read.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
    if (added.length > 0) change([...latest.current, ...added]);
  };

  const hasFiles = ({ dataTransfer }: React.DragEvent) => !disabled && dataTransfer.types.includes('Files');
  return {
    attachments,
    add,
    reload,
    picker,
    isDragOver,
    clear: () => change([]),
    remove: (index: number) => change(latest.current.toSpliced(index, 1)),
    browse: () => picker.current?.click(),
    handlePick: (event: React.ChangeEvent<HTMLInputElement>) => {
      void add([...(event.target.files ?? [])]);
      // Without this, picking the same file again would fire no change event. The files are
      // already copied by then.
      event.target.value = '';
    },
    handlePaste: (event: React.ClipboardEvent) => {
      const files = [...event.clipboardData.files];
      // A paste without files keeps its default, so that text still goes in.
      if (files.length === 0) return;
      event.preventDefault();
      void add(files);
    },
    dropHandlers: {
      onDragOver: (event: React.DragEvent) => {
        if (!hasFiles(event)) return;
        // Browsers allow a drop only where the dragover is cancelled.
        event.preventDefault();
        setDragOver(true);
      },
      onDragLeave: () => setDragOver(false),
      onDrop: (event: React.DragEvent) => {
        setDragOver(false);
        if (!hasFiles(event)) return;
        event.preventDefault();
        void add([...event.dataTransfer.files]);
      },
    },
  };
}
