/*
 * Connects the text field with its inline menus. Each edit goes through `followEdit`, which looks
 * for a trigger at the caret and keeps it in `opening`, the state that the other handlers share.
 * Its query reaches only the hook of the matching kind; the others get `undefined` and return
 * null, so the first content found is the one to show.
 */
import { useId, useRef, useState, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import type { FreeFormInputProps } from '../composer/composer-props.ts';
import type { RichTextInputHandle, TextEdit } from '../editor/text-field.ts';
import { InlineMenu, rowsOf, type InlineMenuHandle, type InlineMenuRow } from './InlineMenu.tsx';
import { findTrigger, replaceTrigger, type Trigger, type TriggerKind } from './triggers.ts';
import { useInlineLabelMenu } from './use-inline-label-menu.tsx';
import { useInlineMention } from './use-inline-mention.tsx';
import { useInlineSlashCommand } from './use-inline-slash-command.tsx';

interface Opening extends Trigger {
  caret: { left: number; top: number };
  /** Absent until the user moves in the menu. */
  selected?: number;
}

/** The menus of "/", "@" and "#"; at most one of them is open. */
export function useInlineMenus(field: RefObject<RichTextInputHandle | null>, props: FreeFormInputProps) {
  const id = useId();
  const handle = useRef<InlineMenuHandle>(null);
  const [opening, setOpening] = useState<Opening | null>(null);
  const queryOf = (kind: TriggerKind) => (opening?.kind === kind ? opening.query : undefined);
  const slash = useInlineSlashCommand(queryOf('slash'), props);
  const mention = useInlineMention(queryOf('mention'), props);
  const label = useInlineLabelMenu(queryOf('label'), props);
  const content = slash ?? mention ?? label;
  const lastRow = rowsOf(content?.sections ?? []).length - 1;
  // Typing can shorten the list below the selection: with three rows left, a selection of 5
  // becomes 2. With no rows the result is -1, which means that none is selected.
  const selected = Math.min(opening?.selected ?? (content?.startsUnselected ? -1 : 0), lastRow);
  const close = () => setOpening(null);

  const followEdit = ({ text, caret, isUserEvent }: TextEdit) => {
    const trigger = isUserEvent ? findTrigger(text, caret) : null;
    if (!isUserEvent || !field.current) return close();
    if (!trigger && !opening) return;
    // The same start means the same trigger is still being typed, so the menu keeps its first
    // position instead of moving along with the caret. `selected` is not carried over, so each
    // edit returns to the default row.
    const isSame = opening !== null && opening.from === trigger?.from;
    const next = trigger && { ...trigger, caret: isSame ? opening.caret : field.current.getCaretRect() };
    // An Enter right behind this key must meet the rows of this text.
    flushSync(() => setOpening(next));
  };
  const choose = ({ insert, run }: InlineMenuRow) => {
    if (!opening || !field.current) return;
    const { text, caret } = replaceTrigger(field.current.value, opening, insert);
    field.current.setValue(text, caret);
    close();
    // Runs last, when the trigger's text is already replaced and the menu is closed.
    run?.();
  };
  const menu = opening && content && (
    <InlineMenu
      {...content}
      ref={handle}
      id={id}
      caret={opening.caret}
      selected={selected}
      onSelectedChange={(index) => setOpening({ ...opening, selected: index })}
      onChoose={choose}
      onClose={close}
    />
  );
  return {
    menu,
    close,
    followEdit,
    // With no menu mounted the ref is null, and the answer is `false`.
    handleKey: (event: KeyboardEvent) => handle.current?.handleKey(event) ?? false,
    listId: menu ? id : '',
    activeRowId: menu && selected >= 0 ? `${id}-${selected}` : '',
  };
}
