/*
 * Holds the popover in which a label's value is typed, picked from a calendar or opened as a link,
 * and the label removed. The editor keeps the typed text to itself and stores it on Enter, on
 * leaving the field or when the window closes. All three go through one `commit`, which reads the
 * text for the label's type and passes on only a readable, changed value. Escape and a picked day
 * end the editing, after which nothing typed is stored any more.
 */
import type { LabelConfig, LabelValueType } from '@velto/shared/labels/types';
import { menuItemClass, type TriggerElement } from '@velto/ui';
import { ExternalLink, Trash2 } from 'lucide-react';
import { lazy, Suspense, useRef, useState, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { isLeft } from '../../../lib/focus/field-focus.ts';
import { openLabelLink } from '../../../lib/links/label-link.ts';
import { useLastSave } from '../../../lib/use-last-save.ts';
import { Input } from '../../ui/input.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { formatStoredDay, readTypedValue } from './label-values.ts';

/**
 * Loaded only for a label of type `date`.
 */
const Calendar = lazy(async () => ({ default: (await import('../../ui/pickers/calendar.tsx')).Calendar }));

export interface LabelValuePopoverProps {
  label: LabelConfig;
  value?: string;
  onValueChange?: (value: string | undefined) => void;
  onRemove?: () => void;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  children?: TriggerElement;
  /** Where it stands without a trigger. */
  anchor?: Element;
}

interface EditorProps extends Pick<LabelValuePopoverProps, 'value' | 'onValueChange'> {
  name: string;
  type: LabelValueType;
  close: () => void;
}

function ValueEditor({ name, type, value = '', onValueChange, close }: EditorProps) {
  const { t, i18n } = useTranslation();
  // Starts from the stored value and is not reset by a later one, so an update from elsewhere does
  // not wipe out what is being typed.
  const [text, setText] = useState(value);
  const [isInvalid, setInvalid] = useState(false);
  // The field loses the focus when the popover closes, which must not store a dropped or overtaken edit.
  const isSettled = useRef(false);
  // The last value this editor knows to be stored. After Enter has stored 7, the blur finds 7 here
  // and stores nothing more.
  const known = useRef(value);
  // The flag comes before `close`, since closing takes the focus away and so triggers one more
  // `commit`.
  const settle = () => {
    isSettled.current = true;
    close();
  };
  // Resolves to false only for text that can't be read. Blank text is never parsed: it gives `''`,
  // which is stored as undefined and so clears the value.
  const commit = async (): Promise<boolean> => {
    const stored = text.trim() && (await readTypedValue(text.trim(), type, i18n.language));
    setInvalid(stored === null);
    // Checked after the wait, so an Escape pressed while the text was being read still drops it.
    if (stored !== null && stored !== known.current && !isSettled.current) {
      known.current = stored;
      onValueChange?.(stored || undefined);
    }
    return stored !== null;
  };
  // Lets the close of the window store an edit that is still in the field.
  useLastSave(commit);
  const handleKey = async ({ key, nativeEvent }: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and not to the editor.
    if (nativeEvent.isComposing) return;
    // Enter on unreadable text leaves the popover open with its message; Escape closes without a
    // `commit`.
    if (key === 'Escape' || (key === 'Enter' && (await commit()))) settle();
  };
  // Stores the day directly, past the text field, whose own text is then given up.
  const pickDay = (picked: Date) => {
    onValueChange?.(formatStoredDay(picked));
    settle();
  };
  // A time without a zone is parsed as local, while a bare date would count as UTC and could show
  // the day before. An empty value gives an invalid date, and the calendar then has no day
  // selected.
  const storedDay = new Date(`${value.slice(0, 10)}T00:00`);
  const day = Number.isNaN(storedDay.getTime()) ? undefined : storedDay;
  return (
    <div className="flex flex-col gap-2 p-1">
      <Input
        value={text}
        aria-label={name}
        aria-invalid={isInvalid}
        inputMode={type === 'number' ? 'decimal' : undefined}
        placeholder={t(type === 'date' ? 'labelValue.datePlaceholder' : 'labelValue.placeholder')}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={(event) => void handleKey(event)}
        onBlur={(event) => isLeft(event) && void commit()}
      />
      {isInvalid && (
        <p role="alert" className="text-destructive-ink text-sm">
          {t('labelValue.invalid')}
        </p>
      )}
      {type === 'date' && (
        <Suspense>
          <Calendar mode="single" required selected={day} defaultMonth={day} onSelect={pickDay} />
        </Suspense>
      )}
    </div>
  );
}

/** Edits the value of a session's label, or takes the label off. */
export function LabelValuePopover(props: LabelValuePopoverProps) {
  const { label, value, onValueChange, onRemove, open, onOpenChange, anchor, children } = props;
  const { t } = useTranslation();
  const remove = () => {
    onOpenChange(false);
    onRemove?.();
  };
  const action = `${menuItemClass()} hover:bg-fill-2 focus-visible:bg-fill-2 w-full`;
  // With children the popover hangs on its trigger; without them it stands at `anchor` and is
  // modal. The link button opens the stored value, not text still being typed.
  return (
    <Popover open={open} modal={!children} onOpenChange={onOpenChange}>
      {children && <PopoverTrigger>{children}</PopoverTrigger>}
      <PopoverContent anchor={anchor} align="start" aria-label={label.name} className="w-auto min-w-44 p-1">
        {label.valueType && (
          <ValueEditor
            name={label.name}
            type={label.valueType}
            value={value}
            onValueChange={onValueChange}
            close={() => onOpenChange(false)}
          />
        )}
        {label.valueType === 'link' && value && (
          <button type="button" className={action} onClick={() => openLabelLink(value)}>
            <ExternalLink />
            {t('common.open')}
          </button>
        )}
        <button type="button" className={`${action} text-destructive-ink`} onClick={remove}>
          <Trash2 />
          {t('labelValue.remove')}
        </button>
      </PopoverContent>
    </Popover>
  );
}
