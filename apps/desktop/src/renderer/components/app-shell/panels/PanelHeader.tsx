/*
 * Draws the bar on top of a panel, with the page's title and actions between the buttons that the
 * panel context supplies.
 */
import { cn } from '@velto/ui';
import type { ReactNode } from 'react';
import { usePanel } from '../../../context/PanelContext.tsx';
import { TitleMenu } from './TitleMenu.tsx';

interface PanelHeaderProps {
  /**
   * May be left out: the bar keeps its height and the context's buttons.
   */
  title?: string;
  /** Items of the menu behind the title. */
  titleMenu?: ReactNode;
  actions?: ReactNode;
  isRegeneratingTitle?: boolean;
}

export function PanelHeader({ title, titleMenu, actions, isRegeneratingTitle }: PanelHeaderProps) {
  const { leadingAction, rightSidebarButton } = usePanel();
  // Built once, to stand alone or to serve as the menu's trigger.
  const text = <h1 className={cn('truncate font-semibold', isRegeneratingTitle && 'animate-pulse')}>{title}</h1>;
  return (
    <header
      className={cn(
        'border-line flex h-[42px] shrink-0 items-center gap-1.5 border-b pr-2',
        leadingAction ? 'pl-1' : 'pl-4',
      )}
    >
      {leadingAction}
      <div className="flex min-w-0 flex-1">{titleMenu ? <TitleMenu title={text}>{titleMenu}</TitleMenu> : text}</div>
      {actions}
      {rightSidebarButton}
    </header>
  );
}
