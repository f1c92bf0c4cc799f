/*
 * Wraps a turn and shows its state by rings, a tick box or a badge. While turns are being chosen,
 * the whole frame acts as a toggle button and the content inside is inert; otherwise the content
 * can be used and the frame has no handlers.
 */
import { cn } from '@velto/ui';
import { Check, Share } from 'lucide-react';
import type { KeyboardEvent, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

interface TurnFrameProps {
  turnKey: string;
  match?: 'current' | 'other';
  /** Only while turns are being chosen. */
  selection?: 'selected' | 'unselected' | 'unavailable';
  isShared: boolean;
  onToggle: (turnKey: string) => void;
  children: ReactNode;
}

/** Tells that a turn is found, chosen or shared. Its elements are always the same, so the turn keeps its state. */
export function TurnFrame({ turnKey, match, selection, isShared, onToggle, children }: TurnFrameProps) {
  const { t } = useTranslation();
  const isSelected = selection === 'selected';
  // An unavailable turn is no toggle: it is dimmed and inert, with neither box nor handlers.
  const isToggle = isSelected || selection === 'unselected';
  // The shared badge gives way while turns are being chosen, also on turns that can't be.
  const showsShared = isShared && !selection;
  // A div with a button role gets no click from the keyboard, so Enter and Space are handled here.
  // Without preventDefault, Space would also scroll. The content is inert at that time, so these
  // keys are not taken from a field inside it.
  const toggleByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    onToggle(turnKey);
  };
  // The label points to the id of the content element, which is set under the same condition as
  // these props.
  const toggle = { role: 'button', tabIndex: 0, 'aria-pressed': isSelected, 'aria-labelledby': `${turnKey}-content` };
  return (
    <div
      data-turn-key={turnKey}
      {...(isToggle && { ...toggle, onClick: () => onToggle(turnKey), onKeyDown: toggleByKey })}
      className={cn(
        'relative -mx-3 rounded-lg px-3 ring-inset',
        match && (match === 'current' ? 'ring-info ring-2' : 'ring-info/25 ring-1'),
        showsShared && 'ring-accent/50 my-3 py-2 ring-1',
        isToggle && 'ring-line hover:ring-line-strong my-2 cursor-pointer py-2 pl-10 ring-1 select-none',
        isSelected && 'ring-accent hover:ring-accent bg-accent/5',
        selection === 'unavailable' && 'opacity-40',
      )}
    >
      {isToggle && (
        <span
          className={cn(
            'ring-line-strong absolute top-3 left-3 grid size-4 place-items-center rounded-xs ring-1',
            isSelected && 'bg-accent ring-accent text-background',
          )}
        >
          {isSelected && <Check className="size-3" strokeWidth={3} />}
        </span>
      )}
      {showsShared && (
        <span
          data-search-exclude="true"
          className="bg-paper text-accent-ink absolute -top-2 right-3 flex items-center gap-1 rounded-xs px-1.5 text-xs"
        >
          <Share className="size-3" />
          {t('chat.sharedBadge')}
        </span>
      )}
      <div id={isToggle ? `${turnKey}-content` : undefined} inert={selection !== undefined}>
        {children}
      </div>
    </div>
  );
}
