/*
 * Turns a panel title into a button with a chevron that opens a dropdown menu, whose items the
 * caller passes as children.
 */
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';

/** The title of a panel as the button of a menu. */
export function TitleMenu({ title, children }: { title: ReactNode; children: ReactNode }) {
  // The chevron never shrinks, so in a narrow header the title is what gives way.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <button
          type="button"
          className="hover:bg-fill-2 data-[popup-open]:bg-fill-2 -ml-2 flex h-7 min-w-0 items-center gap-1 rounded-sm px-2"
        >
          {title}
          <ChevronDown className="text-faint size-3.5 shrink-0" />
        </button>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent isSheetWhenNarrow>{children}</StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
