/*
 * Shows a node's title and, where renaming is allowed, swaps it for a text field when clicked. The
 * field reports a name only if it has changed, and onDone brings the shown title back.
 */
import { cn, escapeToLine } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { selectText } from '../../../../lib/focus/field-focus.ts';
import { useNameInPlace } from '../../../../lib/focus/use-name-in-place.ts';
import { CONTROL_MARKS } from '../control-marks.ts';

interface NodeTitleProps {
  title: string;
  /** Null takes the name away. Without it the title is only shown. */
  onRename?: (name: string | null) => void;
}

/**
 * Shared by the shown title and the field, so that both keep the same height, padding and type.
 */
const TITLE = 'text-md h-7 min-w-0 truncate rounded-md px-2 leading-7 font-semibold';

interface TitleFieldProps {
  title: string;
  onRename: (name: string | null) => void;
  onDone: () => void;
}

function TitleField({ title, onRename, onDone }: TitleFieldProps) {
  const { t } = useTranslation();
  // An unchanged name causes no edit, and an emptied field gives null: "Plan" cleared calls
  // onRename(null), while "Plan" left alone calls nothing.
  const field = useNameInPlace((name) => name !== title && onRename(name || null), onDone);
  return (
    <input
      {...CONTROL_MARKS}
      {...field}
      autoFocus
      ref={selectText}
      aria-label={t('common.rename')}
      placeholder={t('air.header.titlePlaceholder')}
      defaultValue={title}
      className={cn(TITLE, 'bg-paper text-foreground ring-line-focus w-full max-w-md ring-1 outline-none')}
    />
  );
}

export function NodeTitle({ title, onRename }: NodeTitleProps) {
  const { t } = useTranslation();
  const [isRenaming, setRenaming] = useState(false);
  // Only the display is escaped or replaced by the placeholder. The field gets the raw title, so
  // neither can end up in the name.
  const shown = escapeToLine(title) || t('air.header.titlePlaceholder');
  if (!onRename) return <span className={TITLE}>{shown}</span>;
  if (isRenaming) return <TitleField title={title} onRename={onRename} onDone={() => setRenaming(false)} />;
  return (
    <button
      type="button"
      {...CONTROL_MARKS}
      title={t('common.rename')}
      className={cn(TITLE, 'hover:bg-fill-2 cursor-text')}
      onClick={() => setRenaming(true)}
    >
      {shown}
    </button>
  );
}
