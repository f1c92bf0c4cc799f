/*
 * Shows a chat's status as a badge with a menu to change it, and gives the focus back to the
 * composer whenever the menu closes. Opening and closing pass through one function, so choosing a
 * status, pressing Escape and clicking elsewhere end the same way.
 */
import { useState } from 'react';
import { returnToComposer } from '../../../lib/focus/interrupted-message.ts';
import { getState, StatusMark, useSessionStatuses, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import { SessionStatusMenu } from '../../entities/statuses/SessionStatusMenu.tsx';
import { MetadataBadge } from '../../ui/entity/metadata-badge.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';

interface StateBadgeProps {
  sessionId: string;
  currentSessionStatus?: string;
  onSessionStatusChange: (statusId: string) => void;
}

/** A chat's status, with the menu that changes it. A status that the workspace lacks is not shown as another. */
export function StateBadgeFromStatus({ sessionId, currentSessionStatus, onSessionStatusChange }: StateBadgeProps) {
  const states = useSessionStatuses();
  const labelOf = useStatusLabel();
  const [isOpen, setIsOpen] = useState(false);
  // The popover reports only the closing it causes itself, so choose must call this function too
  // and not setIsOpen, or the composer would not get the focus back. The popover's own return of
  // focus is switched off by finalFocus, which would otherwise move it to the badge.
  const setOpen = (open: boolean) => {
    setIsOpen(open);
    if (!open) returnToComposer(sessionId);
  };
  const state = getState(currentSessionStatus || 'todo', states);
  if (!state) return null;
  const choose = (statusId: string) => {
    setOpen(false);
    onSessionStatusChange(statusId);
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <MetadataBadge
          label={labelOf(state)}
          icon={<StatusMark status={state} />}
          badgeColor={state.resolvedColor}
          isActive={isOpen}
          shadow="none"
          className="h-7"
          interactive
          showChevron
        />
      </PopoverTrigger>
      <PopoverContent aria-label={labelOf(state)} align="end" finalFocus={false} className="w-auto p-0">
        <SessionStatusMenu states={states} activeState={state.id} onSelect={choose} />
      </PopoverContent>
    </Popover>
  );
}
