import { getAnnotationNoteText, IconButton, isAnnotationFollowUpSent } from '@velto/ui';
import { Highlighter, MessageSquareReply, Trash2 } from 'lucide-react';
import { useRef, useState, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { findFocusedField } from '../../../lib/focus/aim.ts';
import { returnToComposer } from '../../../lib/focus/focus-input.ts';
import { useLastSave } from '../../../lib/use-last-save.ts';
import { Button } from '../../ui/button.tsx';
import { confirmSlot } from '../../ui/confirm.ts';
import { confirmDiscard } from '../../ui/editor/confirm-discard.ts';
import { Popover, PopoverContent } from '../../ui/popover.tsx';
import { Textarea } from '../../ui/textarea.tsx';
import { addAnnotation, changeNote, removeAnnotation } from './annotation-commands.ts';
import type { MarkedPassage } from './use-annotations.ts';

interface AnnotationPopupProps {
  sessionId: string;
  passage: MarkedPassage;
  /** Sends the follow-ups that wait. */
  onSend: () => void;
  onClose: () => void;
}

/** Stands at a passage of an answer: offers to mark it, and holds the note on it. */
export function AnnotationPopup({ sessionId, passage, onSend, onClose }: AnnotationPopupProps) {
  const { t } = useTranslation();
  const { sendMessageKey } = useAppShellContext();
  const { annotation, range, isNew } = passage;
  const stored = getAnnotationNoteText(annotation);
  const [note, setNote] = useState(stored);
  const [isWriting, setWriting] = useState(!isNew);
  const [isBusy, setBusy] = useState(false);
  const isChanged = note.trim() !== stored;
  const isSent = !isChanged && isAnnotationFollowUpSent(annotation);
  const saving = useRef<Promise<boolean>>(undefined);

  /** After a failure the popup stays, and the note with it. */
  const finish = async (change: Promise<boolean> | true, afterwards?: () => void) => {
    saving.current = Promise.resolve(change);
    setBusy(true);
    if (!(await change)) {
      saving.current = undefined;
      return setBusy(false);
    }
    // In a field it would take the caret, and every key after it.
    if (!findFocusedField()) getSelection()?.removeAllRanges();
    onClose();
    returnToComposer(sessionId);
    return afterwards?.();
  };
  const store = () =>
    isNew ? addAnnotation(sessionId, annotation, note) : !isChanged || changeNote(sessionId, annotation, note);
  const save = (afterwards?: () => void) => void (isBusy || finish(store(), afterwards));
  const saveByKey = (event: KeyboardEvent) => {
    const isSendKey = sendMessageKey === 'enter' ? !event.shiftKey : event.metaKey || event.ctrlKey;
    if (event.key !== 'Enter' || !isSendKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    save();
  };

  // Whatever leads away keeps what was typed.
  useLastSave(() => {
    if (!saving.current && isChanged) save();
    return saving.current ?? true;
  });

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
        {!isNew && (
          <IconButton label={t('common.delete')} onClick={() => void finish(removeAnnotation(sessionId, annotation))}>
            <Trash2 />
          </IconButton>
        )}
        <span className="text-faint flex-1 text-sm">{isSent && t('annotation.sent')}</span>
        <Button size="sm" variant="ghost" disabled={!note.trim() || isSent} onClick={() => save(onSend)}>
          {t('annotation.saveAndSend')}
        </Button>
        <Button size="sm" onClick={() => save()}>
          {t('common.save')}
        </Button>
      </div>
    </>
  );
  const dismiss = async (reason: string) => {
    // The answer is a click beside it too.
    if (confirmSlot.isAsking()) return undefined;
    if (isChanged && reason !== 'escape-key') return save();
    if (isChanged && !(await confirmDiscard())) return undefined;
    saving.current = Promise.resolve(true);
    return onClose();
  };
  return (
    <Popover open onOpenChange={(open, { reason }) => !open && void dismiss(reason)}>
      <PopoverContent
        anchor={range}
        side="top"
        align="start"
        finalFocus={false}
        sideOffset={6}
        initialFocus={isWriting}
        aria-label={t('annotation.followUp')}
        className={isWriting ? 'w-88 p-2' : 'flex w-auto p-1'}
      >
        {isWriting ? editor : offer}
      </PopoverContent>
    </Popover>
  );
}
