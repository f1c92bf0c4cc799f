import type { FileAttachment } from '@velto/shared/config/types';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { getPathBasename } from '../../../lib/platform.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { toast } from '../../ui/toaster.tsx';
import type { AttachmentProps } from '../composer/composer-props.ts';
import { fetchThumbnail, MAX_ATTACHMENT_SIZE, namePastedFiles, readFileAsAttachment } from './file-attachments.ts';
import { useFileDrop } from './use-file-drop.ts';

interface Reading {
  name: string;
  read: () => Promise<FileAttachment | null>;
}

/** The list itself, seeded from the owner's draft. */
function useAttachmentList(props: AttachmentProps) {
  const owner = useLatest(props);
  const [attachments, setAttachments] = useState(props.attachmentsValue ?? []);
  const list = useRef(attachments);
  const loading = useRef<Promise<void>>(undefined);
  const reload = useCallback(() => {
    const { loadAttachments, attachmentsValue = [] } = owner();
    const before = list.current;
    const thisLoad: Promise<void> = Promise.resolve(loadAttachments?.() ?? attachmentsValue).then((stored) => {
      // What the user changed meanwhile is newer.
      if (thisLoad !== loading.current || list.current !== before || before.length + stored.length === 0) return;
      list.current = stored;
      setAttachments(stored);
    }, reportError);
    loading.current = thisLoad;
  }, [owner]);
  useEffect(reload, [props.sessionId, reload]);
  const show = (next: FileAttachment[]) => {
    list.current = next;
    setAttachments(next);
  };
  const change = (update: (present: FileAttachment[]) => FileAttachment[]) => {
    show(update(list.current));
    owner().onAttachmentsChange?.(list.current);
  };
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => void (isMounted.current = false);
  }, []);
  /** Comes after the file, so that neither the draft nor the message waits for it. */
  const addThumbnail = async (attachment: FileAttachment) => {
    const thumbnailBase64 = await fetchThumbnail(attachment);
    if (!thumbnailBase64 || !isMounted.current || !list.current.includes(attachment)) return;
    change((present) => present.map((other) => (other === attachment ? { ...other, thumbnailBase64 } : other)));
  };
  const append = (attachment: FileAttachment) => {
    change((present) => [...present, attachment]);
    void addThumbnail(attachment);
  };
  return { attachments, reload, show, change, append, loaded: () => loading.current };
}

/** The files of the next message: picked, pasted or dropped. */
export function useComposerAttachments(props: AttachmentProps) {
  const { t } = useTranslation();
  const { attachments, reload, show, change, append, loaded } = useAttachmentList(props);
  const [inFlight, setInFlight] = useState<Reading[]>([]);
  const isAccepting = !props.disabled && !props.hideAttachments;

  const attach = async (readings: Reading[]) => {
    setInFlight((known) => [...known, ...readings]);
    // Added before the draft's own files are there, a file would push them out of it.
    await loaded();
    for (const reading of readings) {
      const attachment = await reading.read().catch(() => null);
      if (attachment) append(attachment);
      else toast.error(t('chat.fileUnreadable', { name: reading.name }));
      setInFlight((known) => known.filter((other) => other !== reading));
    }
  };
  const add = (files: File[], names = files.map(({ name }) => name)): boolean => {
    if (!isAccepting || files.length === 0) return false;
    const readings = files.flatMap((file, index) => {
      const name = names[index] ?? file.name;
      if (file.size <= MAX_ATTACHMENT_SIZE) return [{ name, read: () => readFileAsAttachment(file, name) }];
      toast.error(t('chat.fileTooLarge', { name }));
      return [];
    });
    void attach(readings);
    return true;
  };
  const attachByPath = (paths: string[]) =>
    void attach(
      (isAccepting ? paths : []).map((path) => ({
        name: getPathBasename(path),
        read: () => desktopApi().readUserAttachment(path),
      })),
    );
  const takenNames = [...attachments, ...inFlight].map(({ name }) => name);
  return {
    attachments,
    loadingCount: inFlight.length,
    add,
    paste: (files: File[]) => add(files, namePastedFiles(files, takenNames)),
    attachByPath,
    reload,
    show,
    clear: () => change(() => []),
    remove: (index: number) => change((present) => present.toSpliced(index, 1)),
    ...useFileDrop(isAccepting, add, attachByPath),
  };
}
