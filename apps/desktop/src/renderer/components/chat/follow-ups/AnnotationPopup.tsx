import { getAnnotationNoteText, IconButton, isAnnotationFollowUpSent } from '@velto/ui';
import { Highlighter, MessageSquareReply, Trash2 } from 'lucide-react';
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { bringsText, findFocusedField } from '../../../lib/focus/aim.ts';
import { isSendKey } from '../../../lib/send-key.ts';
import { useLastSave } from '../../../lib/use-last-save.ts';
import { Button } from '../../ui/button.tsx';
import { confirmDiscard, confirmSlot } from '../../ui/confirm.ts';
import { Popover, PopoverContent } from '../../ui/popover.tsx';
import { Textarea } from '../../ui/textarea.tsx';
import { addAnnotation, changeNote, removeAnnotation } from './annotation-commands.ts';
import type { MarkedPassage } from './use-annotations.ts';

/** Who selects words, copies them and types or pastes, means the message. An open popup would keep that from it. */
function useClosingByLetters(isOffer: boolean, onClose: () => void): void {
  useEffect(() => {
    if (!isOffer) return undefined;
    const listen = (event: globalThis.KeyboardEvent) => {
      if (bringsText(event) && !(event.target as Element).closest('[role=dialog]')) flushSync(onClose);
    };
    // Before the composer, which looks whether a popup is open.
    document.addEventListener('keydown', listen, true);
    return () => document.removeEventListener('keydown', listen, true);
  }, [isOffer, onClose]);
}

/** A range alone doesn't tell what it scrolls with, and the popup would stay behind over other words. */
const anchorAt = (range: Range) => ({
  getBoundingClientRect: () => range.getBoundingClientRect(),
  contextElement: range.startContainer.parentElement!,
});

interface AnnotationPopupProps {
  sessionId: string;
  passage: MarkedPassage;
  /** Sends the follow-ups that wait. */
  onSend: () => void;
  onClose: () => void;
}

/** The note on a passage. Whatever leads away from it keeps what was typed, unless the user gives it up. */
function useNote({ sessionId, passage, onClose }: AnnotationPopupProps) {
  const { annotation, isNew } = passage;
  const stored = getAnnotationNoteText(annotation);
  const [note, setNote] = useState(stored);
  const isChanged = note.trim() !== stored;
  /** Unset again by a failure, after which the popup stays, and the note with it. */
  const saving = useRef<Promise<boolean>>(undefined);

  const finish = async (change: Promise<boolean> | true, afterwards?: () => void) => {
    saving.current = Promise.resolve(change);
    if (!(await change)) {
      saving.current = undefined;
      return;
    }
    // In a field it would take the caret, and every key after it.
    if (!findFocusedField()) getSelection()?.removeAllRanges();
    onClose();
    afterwards?.();
  };
  const store = () =>
    isNew ? addAnnotation(sessionId, annotation, note) : !isChanged || changeNote(sessionId, annotation, note);
  const save = (afterwards?: () => void) => void (saving.current ?? finish(store(), afterwards));
  const remove = () => void finish(removeAnnotation(sessionId, annotation));
  const dismiss = async (reason: string) => {
    // The answer is a click beside it too.
    if (confirmSlot.isAsking()) return undefined;
    if (isChanged && reason !== 'escape-key') return save();
    if (isChanged && !(await confirmDiscard())) return undefined;
    saving.current = Promise.resolve(true);
    return onClose();
  };
  useLastSave(() => {
    if (isChanged) save();
    return saving.current ?? true;
  });
  return { note, setNote, isChanged, save, remove, dismiss };
}

/** Stands at a passage of an answer: offers to mark it, and holds the note on it. */
export function AnnotationPopup(props: AnnotationPopupProps) {
  const { t } = useTranslation();
  const { sendMessageKey } = useAppShellContext();
  const { annotation, range, isNew } = props.passage;
  const { note, setNote, isChanged, save, remove, dismiss } = useNote(props);
  const anchor = useMemo(() => anchorAt(range), [range]);
  const [isWriting, setWriting] = useState(!isNew);
  useClosingByLetters(!isWriting, props.onClose);
  const isSent = !isChanged && isAnnotationFollowUpSent(annotation);
  const saveByKey = (event: KeyboardEvent) => {
    if (!isSendKey(event.nativeEvent, sendMessageKey)) return;
    event.preventDefault();
    save();
  };

  const offer = (
    <>
      <Button size="sm" variant="ghost" onClick={() => setWriting(true)}>
        <MessageSquareReply />
        {t('annotation.followUp')}
      </Button>
      <Button size="sm" variant="ghost" onClick={() => save()}>
        <Highlighter />
        {t('annotation.highlight')}
      </Button>
    </>
  );
  const editor = (
    <>
      <Textarea
        autoFocus
        aria-label={t('annotation.note')}
        placeholder={t('annotation.note')}
        value={note}
        onChange={(event) => setNote(event.target.value)}
        onKeyDown={saveByKey}
      />
      <div className="mt-2 flex items-center gap-1.5">
        {!isNew && <IconButton icon={<Trash2 />} label={t('common.delete')} onClick={remove} />}
        <span className="text-faint flex-1 text-sm">{isSent && t('annotation.sent')}</span>
        <Button size="sm" variant="ghost" disabled={!note.trim() || isSent} onClick={() => save(props.onSend)}>
          {t('annotation.saveAndSend')}
        </Button>
        <Button size="sm" onClick={() => save()}>
          {t('common.save')}
        </Button>
      </div>
    </>
  );
  return (
    <Popover open onOpenChange={(open, { reason }) => !open && void dismiss(reason)}>
      <PopoverContent
        anchor={anchor}
        side="top"
        align="start"
        sideOffset={6}
        sticky={isWriting}
        initialFocus={isWriting}
        aria-label={t('annotation.followUp')}
        className={isWriting ? 'w-88 p-2' : 'flex w-auto p-1 in-data-anchor-hidden:invisible'}
      >
        {isWriting ? editor : offer}
      </PopoverContent>
    </Popover>
  );
}
