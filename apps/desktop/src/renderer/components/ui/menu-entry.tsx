/*
 * Draws a menu item from an icon and a label, so that a menu can list its actions without a
 * condition around each.
 */
import { StyledDropdownMenuItem } from '@velto/ui';
import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';

interface MenuEntryProps extends Omit<ComponentProps<typeof StyledDropdownMenuItem>, 'children' | 'onClick'> {
  icon: LucideIcon;
  label: string;
  /** Without one there is no entry. */
  onClick?: () => void;
}

export function MenuEntry({ icon: Icon, label, onClick, ...item }: MenuEntryProps) {
  if (!onClick) return null;
  // The arrow function drops the click event, so that a handler with an optional parameter doesn't
  // receive it.
  return (
    <StyledDropdownMenuItem {...item} onClick={() => onClick()}>
      <Icon />
      {label}
    </StyledDropdownMenuItem>
  );
}
