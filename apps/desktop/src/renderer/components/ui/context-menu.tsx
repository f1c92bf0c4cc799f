import { ContextMenu as Base } from '@base-ui/react/context-menu';
import { cn, MENU_SURFACE } from '@velto/ui';
import type { ReactElement, ReactNode } from 'react';

interface ContextMenuProps {
  /** The area whose right-click opens the menu. */
  children: ReactElement<Record<string, unknown>>;
  /** Items of the dropdown family: both menus are drawn from the same parts. */
  menu: ReactNode;
}

export function ContextMenu({ children, menu }: ContextMenuProps) {
  return (
    <Base.Root>
      <Base.Trigger render={children} />
      <Base.Portal>
        <Base.Positioner className="z-[400] outline-none" collisionPadding={8}>
          <Base.Popup data-slot="context-menu-content" className={cn(MENU_SURFACE, 'min-w-40')}>
            {menu}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
