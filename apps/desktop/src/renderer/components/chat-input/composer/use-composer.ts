import { offerFocus, takeFocus } from '@velto/ui/focus';
import { useImperativeHandle, useRef, type KeyboardEvent as ReactKeyboardEvent } from 'react';
import { isAimedByPointer, isLetter, writesOn } from '../../../lib/focus/aim.ts';
import { hasOpenOverlay } from '../../../lib/focus/overlays.ts';
import { isSendKey } from '../../../lib/send-key.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { useComposerAttachments } from '../attachments/use-composer-attachments.ts';
import { useDictationInto } from '../dictation/use-dictation.ts';
import { useStrayLetters } from '../editor/stray-letters.ts';
import type { RichTextInputHandle, TextEdit } from '../editor/text-field.ts';
import { useInlineMenus } from '../menus/use-inline-menus.tsx';
import type { FreeFormInputProps } from './composer-props.ts';
import { confirmLinkedText, isLinkedTextUnread } from './linked-text.ts';
import { findMentioned, findOwnBadges } from './mention-tokens.ts';
import { correctTyping, useTypingSettings } from './typing-aids.ts';
import { useComposerEvents } from './use-composer-events.ts';
import { useComposerText } from './use-composer-text.ts';
import { useFirstField } from './use-first-field.ts';
import { useSourceSelection } from './use-source-selection.ts';

const isOpen = (sessionId?: string): boolean =>
  [...document.querySelectorAll<HTMLElement>('[data-composer]')].some(({ dataset }) => dataset.composer === sessionId);

const unlessEmpty = <Item>(items: Item[]) => (items.length > 0 ? items : undefined);

export type Composer = ReturnType<typeof useComposer>;

/** What the composer does, apart from how it looks. */
export function useComposer(props: FreeFormInputProps) {
  const { sessionId, isFocusedPanel = false, disabled = false } = props;
  const field = useRef<RichTextInputHandle>(null);
  const text = useComposerText(field, props);
  const files = useComposerAttachments(props);
  const sources = useSourceSelection(props);
  const menus = useInlineMenus(field, props);
  const dictation = useDictationInto(field, sessionId);
  const settings = useTypingSettings();
  useImperativeHandle(props.inputRef, () => field.current!, []);
  useComposerEvents({ sessionId, isFocusedPanel, field, setText: text.adopt, addFiles: files.paste });

  useStrayLetters(field, isFocusedPanel || props.isZoomedChat === true, props.onRequestExpand);

  // Words that are still being heard belong to this message and not to the next.
  const maySend = !disabled && !props.disableSend && dictation.state === 'idle';
  const hasExtras = files.attachments.length > 0 || Boolean(props.followUpItems?.length);
  /** What has been written behind `written` since stays, for the next message. */
  const submitMessage = (written = text.read()): boolean => {
    const message = written.trim();
    const attachments = files.getAll();
    if (!maySend || !(message || attachments.length > 0 || props.followUpItems?.length)) return false;
    const mentioned = findMentioned(message, props);
    sources.switchOn(mentioned.sources);
    const badges = findOwnBadges(message, props);
    props.onSubmit(message, unlessEmpty(attachments), unlessEmpty(mentioned.skills), unlessEmpty(badges));
    text.takeOff(written);
    void files.takeOff(attachments);
    // While its files were read, the user may have begun to write elsewhere.
    offerFocus(field.current);
    return true;
  };

  const latestSubmit = useLatest(submitMessage);
  const submit = async (): Promise<void> => {
    const written = text.read();
    // Whoever pastes a file and presses Enter means both; without its files the message would take them out of its
    // draft.
    const coming = files.loaded();
    if (coming) await coming;
    if (isLinkedTextUnread(sessionId) && !(await confirmLinkedText(written))) return;
    // Who has left the chat and come back has it in front of them again, in another composer.
    if (!field.current && isOpen(sessionId)) return;
    // Meanwhile the text can have changed, as can the chat that it goes to.
    if (text.read().startsWith(written)) latestSubmit()(written);
  };

  const submitEarly = () => !isLinkedTextUnread(sessionId) && submitMessage();
  const root = useFirstField({ ...props, field, hasExtras, submit: submitEarly, addFiles: files.paste });

  const handleEdit = (edit: TextEdit) => {
    text.report(edit.text);
    sources.followEdit(edit);
    menus.followEdit(edit);
    const corrected = correctTyping(edit, settings.autoCapitalisation);
    if (corrected) field.current?.setValue(corrected.text, corrected.caret);
  };
  const handleKeyDown = (event: KeyboardEvent): boolean => {
    if (menus.handleKey(event)) {
      // A popover around the composer would close on the same Escape.
      event.stopPropagation();
      return true;
    }
    if (event.key === 'Escape' && !hasOpenOverlay()) field.current?.blur();
    if (props.hideSend || !isSendKey(event, props.sendMessageKey)) return false;
    if (dictation.state === 'recording') dictation.stop();
    else void submit();
    return true;
  };
  /** Whoever has just used one of the composer's buttons writes on, and means the text. */
  const handleButtonKey = (event: ReactKeyboardEvent) => {
    const button = (event.target as Element).closest('button');
    // By the keyboard, a space presses the button.
    const writes = isAimedByPointer() ? writesOn(event) : isLetter(event);
    if (writes && event.currentTarget.contains(button)) takeFocus(field.current);
  };
  const canSend = maySend && (text.hasText || hasExtras);
  return {
    root,
    field,
    text,
    files,
    sources,
    menus,
    settings,
    dictation,
    canSend,
    submit,
    handleEdit,
    handleKeyDown,
    handleButtonKey,
    goOnWriting: () => offerFocus(field.current),
  };
}
