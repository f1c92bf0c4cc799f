import { cn, escapeToLine } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isLeft, selectText } from '../../../../lib/focus/field-focus.ts';
import { CONTROL_MARKS } from '../control-marks.ts';

interface NodeTitleProps {
  title: string;
  className?: string;
  /** Null takes the name away. Without it the title is only shown. */
  onRename?: (name: string | null) => void;
}

const TITLE = 'text-md h-7 min-w-0 truncate rounded-md px-2 leading-7 font-semibold';

export function NodeTitle({ title, className, onRename }: NodeTitleProps) {
  const { t } = useTranslation();
  const [draft, setDraft] = useState<string>();
  const placeholder = t('air.header.titlePlaceholder');
  const shown = escapeToLine(title) || placeholder;
  if (!onRename) return <span className={cn(TITLE, className)}>{shown}</span>;
  if (draft === undefined) {
    return (
      <button
        type="button"
        {...CONTROL_MARKS}
        title={t('common.rename')}
        className={cn(TITLE, 'hover:bg-fill-2 cursor-text', className)}
        onClick={() => setDraft(title)}
      >
        {shown}
      </button>
    );
  }
  const commit = () => {
    setDraft(undefined);
    if (draft.trim() !== title) onRename(draft.trim() || null);
  };
  return (
    <input
      {...CONTROL_MARKS}
      autoFocus
      ref={selectText}
      aria-label={t('common.rename')}
      placeholder={placeholder}
      value={draft}
      className={cn(TITLE, 'bg-paper text-foreground ring-line-focus w-full max-w-md ring-1 outline-none')}
      onChange={({ target }) => setDraft(target.value)}
      onBlur={(event) => isLeft(event) && commit()}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
        event.preventDefault();
        event.stopPropagation();
        if (event.key === 'Enter') commit();
        else setDraft(undefined);
      }}
    />
  );
}
