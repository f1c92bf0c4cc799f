/*
 * Gathers the files for the next message and keeps them in step with the draft. Incoming files and
 * paths become readings; attach() runs them, and each file that could be read joins the list,
 * which tells the owner of the change. Changes that others make to the same draft arrive through a
 * window event and replace the list. Whoever sends must wait for loaded() first and then take
 * getAll(), since the rendered attachments can lag behind it.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import { useCallback, useEffect, useRef, useState, type DragEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { holdClose } from '../../../lib/before-close.ts';
import { readWorkspaceFile } from '../../../lib/drafts/chosen-files.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { DRAFT_CHANGED, type DraftChange } from '../../../lib/drafts/show-draft.ts';
import { bringsPath, readDraggedPaths } from '../../../lib/dragged-path.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { getPathBasename } from '../../../lib/platform.ts';
import { noteUsedChat } from '../../../lib/sessions/unused-chats.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { ownName } from '../../../lib/workspace-files.ts';
import { toast } from '../../ui/toaster.tsx';
import type { AttachmentProps } from '../composer/composer-props.ts';
import {
  fetchThumbnail,
  isFolder,
  MAX_ATTACHMENT_SIZE,
  namePastedFiles,
  readFileAsAttachment,
} from './file-attachments.ts';

function useFileDrop(isAccepting: boolean, onFiles: (files: File[]) => void, onPaths: (paths: string[]) => void) {
  const [isDragOver, setDragOver] = useState(false);
  const accepts = ({ dataTransfer }: DragEvent) =>
    isAccepting && (dataTransfer.types.includes('Files') || bringsPath(dataTransfer));
  const dropHandlers = {
    onDragOver(event: DragEvent) {
      if (!accepts(event)) return;
      // Without this the browser refuses the drop, and onDrop does not run.
      event.preventDefault();
      setDragOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // relatedTarget is what the pointer enters next. Moving onto a child keeps the highlight;
      // leaving for nothing gives null, for which contains() is false, so the highlight goes.
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false);
    },
    onDrop(event: DragEvent) {
      setDragOver(false);
      if (!accepts(event)) return;
      event.preventDefault();
      const { dataTransfer } = event;
      // Files win: a path is looked for only when the drop carries none.
      if (dataTransfer.files.length > 0) return onFiles([...dataTransfer.files]);
      onPaths(readDraggedPaths(dataTransfer));
    },
  };
  return { isDragOver, dropHandlers };
}

interface Reading {
  name: string;
  path: string | null;
  read: () => Promise<FileAttachment | null>;
}

/** The list itself, seeded from the owner's draft. */
function useAttachmentList(props: AttachmentProps) {
  const owner = useLatest(props);
  const [attachments, setAttachments] = useState(props.attachmentsValue ?? []);
  // Mirrors the state without waiting for a render, so that two changes in a row build on each
  // other and async code sees the present files.
  const list = useRef(attachments);
  /** The draft's files, while they are on their way. */
  const loading = useRef<Promise<void>>(undefined);
  const show = useCallback((next: FileAttachment[]) => {
    // Older than this list.
    loading.current = undefined;
    // From empty to empty nothing changes, and a new empty array would only cause another render.
    if (list.current.length + next.length === 0) return;
    list.current = next;
    setAttachments(next);
  }, []);
  const reload = useCallback(() => {
    const stored = owner().loadAttachments?.().catch(reportError);
    // A later load or a show() in the meantime has replaced loading.current, and this result is
    // then dropped. When a load yields no files, the present list is shown again, which also ends
    // the wait.
    const thisLoad = stored?.then((files) => {
      if (thisLoad === loading.current) show(files ?? list.current);
    });
    loading.current = thisLoad;
  }, [owner, show]);
  useEffect(reload, [props.sessionId, reload]);
  // Asks again after each load, since a newer one may have taken its place. Gives undefined when
  // none is under way.
  const loaded = (): Promise<void> | undefined => loading.current?.then(loaded);
  /** A list without the files that are on their way would take them out of the draft. */
  const change = async (update: (present: FileAttachment[]) => FileAttachment[]) => {
    // With no load under way there is no await, so the list has changed by the time change()
    // returns its promise.
    if (loading.current) await loaded();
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
    // While the thumbnail was fetched, the file may have been taken off or replaced by a reload.
    // Objects are compared here, not names.
    if (!thumbnailBase64 || !isMounted.current || !list.current.includes(attachment)) return;
    void change((present) => present.map((other) => (other === attachment ? { ...other, thumbnailBase64 } : other)));
  };
  const append = async (attachment: FileAttachment) => {
    await change((present) => [...present, attachment]);
    void addThumbnail(attachment);
  };
  const takeOff = (files: FileAttachment[]) => change((present) => present.filter((file) => !files.includes(file)));
  return { attachments, getAll: () => list.current, reload, show, append, takeOff, loaded };
}

/**
 * A draft's files change elsewhere, too: in another panel or window, and, while files are still being read here, in the
 * new composer of somebody who has left the chat and come back.
 */
function useDraftFiles(
  sessionId: string | undefined,
  { reload, show }: Pick<ReturnType<typeof useAttachmentList>, 'reload' | 'show'>,
  getReading: () => Promise<unknown> | undefined,
): void {
  useEffect(() => {
    const follow = (event: Event) => {
      const { sessionId: changed, text, attachments } = (event as CustomEvent<DraftChange>).detail;
      // Changes of the text come by the same event and leave the files alone.
      if (changed !== sessionId || text !== undefined) return;
      if (attachments) show(attachments);
      else reload();
    };
    window.addEventListener(DRAFT_CHANGED, follow);
    const stop = () => window.removeEventListener(DRAFT_CHANGED, follow);
    // Goes on listening after unmount until the reads under way are done, so that a late file is
    // added to what the draft holds by then. Otherwise append() would report an outdated list and
    // drop what another composer has attached.
    return () => void Promise.resolve(getReading()).finally(stop);
  }, [sessionId, reload, show, getReading]);
}

/** The files of the next message: picked, pasted or dropped. */
export function useComposerAttachments(props: AttachmentProps) {
  const { t } = useTranslation();
  const { append, ...list } = useAttachmentList(props);
  const [inFlight, setInFlight] = useState<Reading[]>([]);
  const reading = useRef<Promise<unknown>>(undefined);
  const getReading = useCallback(() => reading.current, []);
  useDraftFiles(props.sessionId, list, getReading);
  const isAccepting = !props.disabled && !props.hideAttachments;

  const read = async (readings: Reading[]) => {
    setInFlight((known) => [...known, ...readings]);
    // One file after the other, which keeps the order given. A failed read counts like an empty
    // one: a toast names the file, and the rest go on.
    for (const reading of readings) {
      const { name, path } = reading;
      const attachment = await reading.read().catch(() => null);
      if (attachment) await append(attachment);
      else toast.error(t((await isFolder(path)) ? 'chat.fileIsFolder' : 'chat.fileUnreadable', { name }));
      // Comes after append(), so that the name is not missing from both lists in between.
      setInFlight((known) => known.filter((other) => other !== reading));
    }
  };
  const attach = async (readings: Reading[]) => {
    if (props.sessionId) noteUsedChat(props.sessionId);
    // The new reads start at once, but the promise covers the earlier ones as well: with A under
    // way and B added, it settles when both are done.
    const attached = Promise.all([reading.current, read(readings)]);
    reading.current = attached;
    await holdClose(attached.then(() => true));
    // A later attach() may have put its own promise here, and that one must stay.
    if (reading.current === attached) reading.current = undefined;
  };
  /** Settles when all files of the message are there; without a promise they are. */
  const loaded = (): Promise<void> | undefined => reading.current?.then(loaded) ?? list.loaded();
  const add = (files: File[], names = files.map(({ name }) => name)): boolean => {
    // False means that nothing was taken up. Files that are all too large still give true, after a
    // toast for each.
    if (!isAccepting || files.length === 0) return false;
    // The index counts the files before large ones are left out, so a skipped file does not shift
    // the names of those behind it.
    const readings = files.flatMap((file, index) => {
      const name = names[index] ?? file.name;
      if (file.size <= MAX_ATTACHMENT_SIZE)
        return [{ name, path: desktopApi().getFilePath(file), read: () => readFileAsAttachment(file, name) }];
      toast.error(t('chat.fileTooLarge', { name }));
      return [];
    });
    void attach(readings);
    return true;
  };
  const attachByPath = (paths: string[]) =>
    void attach(
      (isAccepting ? paths : []).map((path) => {
        const name = ownName({ name: getPathBasename(path), origin: 'upload' });
        // The attachment gets the same name as the toast would show, in place of the one that the
        // read brings.
        return { name, path, read: () => readWorkspaceFile(path).then((file) => file && { ...file, name }) };
      }),
    );
  // Files still being read count too, so that a second paste right after the first does not
  // overlook their names.
  const takenNames = [...list.attachments, ...inFlight].map(({ name }) => name);
  return {
    ...list,
    loaded,
    loadingCount: inFlight.length,
    add,
    paste: (files: File[]) => add(files, namePastedFiles(files, takenNames)),
    attachByPath,
    ...useFileDrop(isAccepting, add, attachByPath),
  };
}
