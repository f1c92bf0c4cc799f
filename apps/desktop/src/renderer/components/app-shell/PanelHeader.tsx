/*
 * Draws the bar at the top of a panel: title, the caller's actions and the buttons that the
 * surrounding panel adds. Those come from usePanel and not from props, so a page need not know
 * where its panel stands.
 */
import { cn, DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { usePanel } from './PanelStack.tsx';

interface PanelHeaderProps {
  title?: string;
  /** Items of the menu behind the title. */
  titleMenu?: ReactNode;
  actions?: ReactNode;
  /**
   * Lets the present title pulse while a new one is made; the text stays readable.
   */
  isRegeneratingTitle?: boolean;
}

export function PanelHeader({ title, titleMenu, actions, isRegeneratingTitle }: PanelHeaderProps) {
  // A leading button brings its own space, so the left padding shrinks when there is one.
  const { leadingAction, rightSidebarButton } = usePanel();
  // Made once for both cases: as the label of the menu button, or alone when there is no
  // titleMenu.
  const text = <h1 className={cn('truncate font-semibold', isRegeneratingTitle && 'animate-pulse')}>{title}</h1>;
  return (
    <header
      className={cn(
        'border-line flex h-[42px] shrink-0 items-center gap-1.5 border-b pr-2',
        leadingAction ? 'pl-1' : 'pl-4',
      )}
    >
      {leadingAction}
      <div className="flex min-w-0 flex-1">
        {titleMenu ? (
          <DropdownMenu>
            <DropdownMenuTrigger>
              <button
                type="button"
                className="hover:bg-fill-2 data-[popup-open]:bg-fill-2 -ml-2 flex h-7 min-w-0 items-center gap-1 rounded-sm px-2"
              >
                {text}
                <ChevronDown className="text-faint size-3.5 shrink-0" />
              </button>
            </DropdownMenuTrigger>
            <StyledDropdownMenuContent>{titleMenu}</StyledDropdownMenuContent>
          </DropdownMenu>
        ) : (
          text
        )}
      </div>
      {actions}
      {rightSidebarButton}
    </header>
  );
}
