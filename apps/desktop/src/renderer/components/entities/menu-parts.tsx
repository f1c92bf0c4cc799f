import {
  DropdownMenuRadioGroup,
  DropdownMenuSub,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@velto/ui';
import type { ReactNode } from 'react';
import { useCompactMode } from '../../lib/use-window-width.ts';

interface SubmenuProps {
  icon?: ReactNode;
  label: ReactNode;
  /** Before the arrow: a count or a mark. */
  accessory?: ReactNode;
  children: ReactNode;
}

export function Submenu({ icon, label, accessory, children }: SubmenuProps) {
  // In a narrow window it covers its parent, which a passing pointer must not cause.
  const isCompact = useCompactMode();
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger openOnHover={!isCompact}>
        {icon}
        <span className="max-w-64 flex-1 truncate max-md:max-w-none">{label}</span>
        {accessory ? <span className="text-faint tabular text-sm">{accessory}</span> : null}
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent minWidth="min-w-44">{children}</StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

interface PlaceItemsProps {
  places: readonly { id: string; name: string }[];
  noneLabel: string;
  /** Null for none; absent when the entities lie in different places. */
  current?: string | null;
  onChoose: (id: string | null) => void;
}

/** The folders or projects that something can be put into. */
export function PlaceItems({ places, noneLabel, current, onChoose }: PlaceItemsProps) {
  return (
    <DropdownMenuRadioGroup
      value={current === null ? '' : (current ?? null)}
      onValueChange={(id: string) => onChoose(id || null)}
    >
      <StyledDropdownMenuRadioItem value="">{noneLabel}</StyledDropdownMenuRadioItem>
      <StyledDropdownMenuSeparator />
      {places.map(({ id, name }) => (
        <StyledDropdownMenuRadioItem key={id} value={id}>
          {name}
        </StyledDropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  );
}
