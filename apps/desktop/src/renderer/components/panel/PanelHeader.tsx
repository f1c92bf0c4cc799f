import { cn, PopupMenu } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { useOptionalAppShellContext } from '../../context/AppShellContext.tsx';
import { usePanel } from '../../context/PanelContext.tsx';

/** The title of a panel as the button of a menu. */
export function TitleMenu({ title, children }: { title: ReactNode; children: ReactNode }) {
  return (
    <PopupMenu
      trigger={
        <button
          type="button"
          className="hover:bg-fill-2 data-[popup-open]:bg-fill-2 -ml-2 flex h-7 min-w-0 items-center gap-1 rounded-sm px-2"
        >
          {title}
          <ChevronDown className="text-faint size-3.5 shrink-0" />
        </button>
      }
      isSheetWhenNarrow
    >
      {children}
    </PopupMenu>
  );
}

export interface PanelHeaderProps {
  title?: string;
  headingLevel?: 1 | 2;
  badge?: ReactNode;
  /** Items of the menu behind the title. */
  titleMenu?: ReactNode;
  /** Takes the title's place in a narrow window. */
  compactTitleMenu?: ReactNode;
  /** In place of the panel's way back to the list. */
  leadingAction?: ReactNode;
  centerButton?: ReactNode;
  actions?: ReactNode;
  /** Gives the actions a row of their own, but for a narrow window. */
  actionsBelowTitle?: boolean;
  isRegeneratingTitle?: boolean;
  className?: string;
}

function Title({ title, headingLevel = 1, badge, titleMenu, isRegeneratingTitle }: PanelHeaderProps) {
  const { titleId } = usePanel();
  const Heading = `h${headingLevel}` as const;
  const text = <span className={cn('truncate', isRegeneratingTitle && 'animate-pulse')}>{title}</span>;
  return (
    <>
      {title && (
        // Around the button: screen readers find no heading in one.
        <Heading id={titleId} className="flex min-w-0 font-semibold">
          {titleMenu ? <TitleMenu title={text}>{titleMenu}</TitleMenu> : text}
        </Heading>
      )}
      {badge}
    </>
  );
}

export function PanelHeader(props: PanelHeaderProps) {
  const { title, badge, compactTitleMenu, centerButton, actions, className } = props;
  const panel = usePanel();
  const isCompact = useOptionalAppShellContext()?.isCompactMode ?? false;
  const leadingAction = props.leadingAction ?? panel.leadingAction;
  const hasSecondRow = props.actionsBelowTitle && !isCompact;
  const isBare = hasSecondRow && !(title || badge || leadingAction || centerButton || panel.rightSidebarButton);
  return (
    <header className={cn('shrink-0 select-none', className)}>
      <div
        className={cn(
          'items-center gap-1.5 pr-2',
          isBare ? 'h-3' : 'border-line h-[42px] border-b',
          // Equal sides put the title in the middle; it is cut before it reaches the controls.
          leadingAction ? 'grid grid-cols-[1fr_auto_1fr] pl-1' : 'flex pl-4',
          isCompact && 'h-12 [&_button:has(>svg:only-child)]:size-11 [&_button>svg:only-child]:size-5',
        )}
      >
        {leadingAction && <div className="flex">{leadingAction}</div>}
        <div className="flex min-w-0 flex-1 items-center gap-1.5">
          {(isCompact && compactTitleMenu) || <Title {...props} />}
        </div>
        <div className="flex items-center justify-end gap-1.5">
          {centerButton}
          {!hasSecondRow && actions}
          {panel.rightSidebarButton}
        </div>
      </div>
      {hasSecondRow && <div className="flex flex-col gap-2 px-3 pt-2">{actions}</div>}
    </header>
  );
}
