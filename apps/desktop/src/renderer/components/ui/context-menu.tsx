import { ContextMenu as Base } from '@base-ui/react/context-menu';
import { cn, MENU_SURFACE, POPUP_LAYER, pressItemShortcut, type TriggerElement } from '@velto/ui';
import { giveBackFocus } from '@velto/ui/focus';
import { useRef, type ReactNode, type TouchEvent } from 'react';

interface ContextMenuProps {
  /** The area whose right-click opens the menu. */
  children: TriggerElement;
  /** Items of the dropdown family: both menus are drawn from the same parts. */
  menu: ReactNode;
  onOpenChange?: (open: boolean) => void;
}

export function ContextMenu({ children, menu, onOpenChange }: ContextMenuProps) {
  const isOpen = useRef(false);
  const followOpening = (open: boolean) => {
    isOpen.current = open;
    onOpenChange?.(open);
  };
  // The lift after a long press would click what now lies under the finger: an item, or the ground that closes the
  // menu.
  const endTouch = (event: TouchEvent) => {
    const isOwn = event.currentTarget.contains(event.target as Node);
    if (isOwn && isOpen.current && event.cancelable) event.preventDefault();
  };
  return (
    <Base.Root onOpenChange={followOpening}>
      <Base.Trigger render={children} onTouchEndCapture={endTouch} />
      <Base.Portal data-menu-sheet>
        <Base.Positioner className={POPUP_LAYER} collisionPadding={8}>
          <Base.Popup
            data-slot="context-menu-content"
            finalFocus={giveBackFocus}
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
