import { ContextMenu as Base } from '@base-ui/react/context-menu';
import { cn, MENU_SURFACE, POPUP_LAYER, pressItemShortcut, type TriggerElement } from '@velto/ui';
import type { ReactNode } from 'react';

interface ContextMenuProps {
  /** The area whose right-click opens the menu. */
  children: TriggerElement;
  /** Items of the dropdown family: both menus are drawn from the same parts. */
  menu: ReactNode;
  onOpenChange?: (open: boolean) => void;
}

export function ContextMenu({ children, menu, onOpenChange }: ContextMenuProps) {
  return (
    <Base.Root onOpenChange={(open) => onOpenChange?.(open)}>
      <Base.Trigger render={children} />
      <Base.Portal data-menu-sheet>
        <Base.Positioner className={POPUP_LAYER} collisionPadding={8}>
          <Base.Popup
            data-slot="context-menu-content"
            className={cn(MENU_SURFACE, 'min-w-40')}
            onKeyDownCapture={pressItemShortcut}
          >
            {menu}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}
