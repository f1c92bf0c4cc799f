import { findEdit, type TextEdit } from '@velto/shared/utils/merge-texts';
import { useEffect, useRef, useState, type RefObject } from 'react';
import { coerceInputText } from '../../../lib/drafts/input-text.ts';
import type { RichTextInputHandle } from '../editor/text-field.ts';
import type { FreeFormInputProps } from './composer-props.ts';

/** Who is writing goes on in front of what is added there, and who comes back to a text goes on behind it. */
const moveCaret = (caret: number, { from, to, text }: TextEdit, isWriting: boolean): number =>
  caret < to || (isWriting && caret === from) ? Math.min(caret, from) : caret + from + text.length - to;

/** Keeps the field's text and the owner's draft in step, without either echoing the other. */
export function useComposerText(field: RefObject<RichTextInputHandle | null>, props: FreeFormInputProps) {
  const { inputValue, onInputChange } = props;
  const [initialText] = useState(() => coerceInputText(inputValue ?? props.initialValue));
  const [hasText, setHasText] = useState(initialText.trim() !== '');
  const known = useRef(initialText);
  /** Reports that have not come back through `inputValue` yet; a late one must not undo newer keys. */
  const echoes = useRef<string[]>([]);

  const adopt = (value: unknown, isWriting = false) => {
    const next = coerceInputText(value);
    // Also what this field has just written itself.
    if (next === known.current) return;
    known.current = next;
    if (!field.current) return;
    const { value: before, selectionStart } = field.current;
    field.current.setValue(next, moveCaret(selectionStart, findEdit(before, next), isWriting));
  };
  useEffect(() => {
    if (inputValue === undefined) return;
    const echo = echoes.current.lastIndexOf(inputValue);
    echoes.current = echo < 0 ? [] : echoes.current.slice(echo + 1);
    if (echo >= 0) return;
    known.current = coerceInputText(inputValue);
    field.current?.setValue(known.current);
  }, [inputValue, field]);

  const report = (text: string) => {
    setHasText(text.trim() !== '');
    if (text === known.current) return;
    known.current = text;
    if (inputValue !== undefined) echoes.current.push(text);
    onInputChange?.(text);
  };
  /** Also when the composer is gone. */
  const read = (): string => field.current?.value ?? known.current;
  /** What has been written behind it stays. */
  const takeOff = (sent: string) => {
    const rest = read().slice(sent.length);
    if (!field.current) return report(rest);
    field.current.setValue(rest, Math.max(0, field.current.selectionStart - sent.length));
  };
  return { initialText, hasText, adopt, report, read, takeOff };
}
