/*
 * Puts a textarea, the caller's extras and two buttons into an island view. Enter and the submit
 * button share one way out, which trims the text, hands it over and empties the field.
 */
import { Check, X } from 'lucide-react';
import { useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../widgets/IconButton.tsx';
import { IslandContentView } from './Island.tsx';

interface IslandFollowUpContentViewProps {
  id: string;
  title: string;
  placeholder?: string;
  submitLabel: string;
  onSubmit: (text: string) => void;
  onCancel: () => void;
  /** Further choices, beside the buttons. */
  children?: ReactNode;
}

/** A view of an island that asks for a short text. Enter sends it, with Shift it breaks the line. */
export function IslandFollowUpContentView(props: IslandFollowUpContentViewProps) {
  const { t } = useTranslation();
  // Held out here and not inside the view, whose contents unmount while another view is active, so
  // that a draft survives a step back.
  const [text, setText] = useState('');
  const isEmpty = !text.trim();
  const submit = () => {
    props.onSubmit(text.trim());
    setText('');
  };
  const submitOnEnter = (event: KeyboardEvent) => {
    // While an input method is composing, Enter accepts its suggestion and must not send.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Comes before the check for blanks, so that Enter in a blank field doesn't add a line either.
    event.preventDefault();
    if (!isEmpty) submit();
  };
  return (
    <IslandContentView id={props.id} className="flex w-80 flex-col gap-2 p-3">
      <h3 className="font-medium">{props.title}</h3>
      <textarea
        autoFocus
        aria-label={props.title}
        placeholder={props.placeholder}
        className="placeholder:text-faint field-sizing-content max-h-40 min-h-12 resize-none outline-none"
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={submitOnEnter}
      />
      <div className="flex items-center gap-1">
        <div className="flex-1">{props.children}</div>
        <IconButton icon={<X />} label={t('common.cancel')} onClick={props.onCancel} />
        <IconButton icon={<Check />} label={props.submitLabel} disabled={isEmpty} onClick={submit} />
      </div>
    </IslandContentView>
  );
}
