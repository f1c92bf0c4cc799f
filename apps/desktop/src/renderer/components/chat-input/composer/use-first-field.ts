import { takeFocus } from '@velto/ui/focus';
import { withoutUnseen } from '@velto/shared/utils/escape-hidden';
import { useCallback, useEffect, useLayoutEffect, useRef, type RefObject } from 'react';
import { getClassicModeEnabled } from '../../../lib/air/classic-mode.ts';
import { isAimedByPointer, isInterrupted } from '../../../lib/focus/aim.ts';
import { addressedWorkspaceId } from '../../../lib/navigation/window-address.ts';
import { stylesOf } from '../../../lib/page-setup/styles-of.ts';
import { KEYS, keepFew, remove, set } from '../../../lib/storage.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { createPlainField } from '../editor/create-stand-in.ts';
import type { RichTextInputHandle } from '../editor/text-field.ts';
import type { FreeFormInputProps } from './composer-props.ts';

/** The composer as a script of index.html draws it while the application loads, for people to write in at once. */
export interface FirstField extends HTMLElement {
  sessionId?: string;
  /** Messages for which Enter was pressed. */
  sent: string[];
  /** Pasted or dropped. */
  files?: File[];
  isComposing?: boolean;
}

/** Windows close at the same moment, so each has an entry of its own; and each page that was ever left. */
const MOST_PICTURES = 12;

export const findFirstField = () => document.querySelector<FirstField>('#first-field');

interface Composer extends Pick<
  FreeFormInputProps,
  'workspaceId' | 'sessionId' | 'autoFocus' | 'isFocusedPanel' | 'isZoomedChat' | 'compactMode' | 'sendMessageKey'
> {
  field: RefObject<RichTextInputHandle | null>;
  hasExtras: boolean;
  /** Answers whether the message could be sent. */
  submit: () => boolean;
  addFiles: (files: File[]) => void;
}

/**
 * The composer of the panel in front, or of the canvas's zoomed chat, goes on where the first field ends, and leaves
 * its picture for the next start. Answers the attributes of its element.
 */
export function useFirstField(composer: Composer) {
  const { autoFocus = false, isFocusedPanel = false, isZoomedChat = false, compactMode = false, field } = composer;
  const isMain = isZoomedChat || (autoFocus && isFocusedPanel && !compactMode);
  const latest = useLatest(composer);
  const root = useRef<HTMLDivElement>(null);
  const wasDrawn = useRef(false);
  /** The field that was opened for this composer alone, or for whichever is the main one. */
  const findOwn = useCallback(() => {
    const first = findFirstField();
    const isNamed = first?.sessionId !== undefined && first.sessionId === latest().sessionId;
    return first && (isMain || isNamed) ? first : undefined;
  }, [isMain, latest]);
  const takeOver = useCallback((first: FirstField) => goOn(first, field.current!, latest()), [field, latest]);
  // Before the next frame: nobody should ever meet two fields.
  useLayoutEffect(() => {
    const first = findOwn();
    if (first?.sent.length === 0 && !first.isComposing) takeOver(first);
  }, [findOwn, takeOver]);
  useEffect(() => {
    const first = findOwn();
    // Who is already here may be at one of its buttons, or have selected something. Who has come into the panel by keys
    // is at a button of its page.
    const isInPage = wasDrawn.current && !isAimedByPointer();
    const here = isInPage ? root.current?.closest('[data-panel-role]') : root.current;
    const isHere = here !== document.activeElement && here?.contains(document.activeElement);
    wasDrawn.current = true;
    if (!first) return autoFocus && !isHere && !isInterrupted() ? takeFocus(field.current) : undefined;
    if (!first.isComposing) return takeOver(first);
    // In the middle of a word of an input method, which would be broken off.
    const finish = () => takeOver(first);
    first.addEventListener('compositionend', finish, { once: true });
    return () => first.removeEventListener('compositionend', finish);
  }, [autoFocus, findOwn, field, takeOver]);
  useEffect(() => {
    if (!isMain) return undefined;
    const leavePicture = () => {
      // The first field keeps itself, with what is written in it.
      if (findFirstField()) return;
      // On a switch of workspace the address is already that of the next one, whose start it would cover.
      const { workspaceId } = latest();
      if (workspaceId && addressedWorkspaceId(location.search) !== workspaceId) return;
      const box = root.current?.closest<HTMLElement>('[data-composer]');
      const isEmpty = field.current?.value === '' && !latest().hasExtras;
      // A window starts on the canvas, but for classic mode.
      const isAtStart = Boolean(latest().isZoomedChat) !== getClassicModeEnabled();
      if (!box?.checkVisibility() || !isEmpty || !isAtStart) return remove(KEYS.firstField, location.search);
      keepFew(KEYS.firstField, MOST_PICTURES);
      const picture = drawPicture(box);
      set(KEYS.firstField, describe(picture, latest()), location.search);
      // Some rules ask what stands around the composer, and others only hold in the picture.
      set(KEYS.firstLook, stylesOf(box, picture));
    };
    window.addEventListener('pagehide', leavePicture);
    return () => window.removeEventListener('pagehide', leavePicture);
  }, [isMain, field, latest]);
  return { ref: root, 'data-main-composer': isMain || undefined };
}

function goOn(first: FirstField, field: RichTextInputHandle, { sessionId, submit, addFiles }: Composer): void {
  const { files = [] } = first;
  const written = first.querySelector('textarea')!;
  const draft = field.value;
  const unsent = first.sent.filter((message) => {
    // The window has opened another chat than the one that was written to, or the message has files to wait for.
    if (first.sessionId !== sessionId || files.length > 0) return true;
    field.setValue(withoutUnseen(message));
    return !submit();
  });
  const before = draft + unsent.map((message) => `${message}\n`).join('');
  const text = before + written.value;
  if (text !== field.value) field.setValue(text);
  field.setSelectionRange(before.length + written.selectionStart, before.length + written.selectionEnd);
  takeFocus(field);
  first.remove();
  addFiles(files);
}

function drawPicture(box: HTMLElement): HTMLElement {
  const { left, width, bottom } = box.getBoundingClientRect();
  const picture = box.cloneNode(true) as HTMLElement;
  Object.assign(picture.style, { position: 'fixed', left: `${left}px`, width: `${width}px` });
  picture.style.bottom = `${innerHeight - bottom}px`;
  for (const named of picture.querySelectorAll('[id]')) named.removeAttribute('id');
  for (const control of picture.querySelectorAll<HTMLElement>('button, input')) {
    control.inert = true;
    control.ariaHidden = 'true';
  }
  const editor = picture.querySelector<HTMLElement>('[data-editor]')!;
  const shown = editor.querySelector('[aria-label]');
  editor.replaceChildren();
  const plain = createPlainField(editor, '');
  for (const name of ['aria-label', 'spellcheck']) plain.setAttribute(name, shown?.getAttribute(name) ?? '');
  return picture;
}

function describe(picture: HTMLElement, { sessionId, sendMessageKey = 'enter', isZoomedChat = false }: Composer) {
  return {
    sessionId,
    sendMessageKey,
    picture: picture.outerHTML,
    isOnCanvas: isZoomedChat,
    // In a window of another size it would stand elsewhere.
    size: `${innerWidth} ${innerHeight}`,
  };
}
