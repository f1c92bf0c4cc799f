import { cn } from '@velto/ui';
import type { ComponentProps, ReactNode } from 'react';
import { PanelHeader } from './PanelHeader.tsx';

/** A column that fills its slot and never widens it. The slot paints the ground. */
export const Panel = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={cn('flex h-full min-w-0 flex-1 flex-col overflow-hidden', className)} {...props} />
);

interface NavigatorPanelProps {
  title: string;
  headerActions?: ReactNode;
  children: ReactNode;
}

export function NavigatorPanel({ title, headerActions, children }: NavigatorPanelProps) {
  return (
    <Panel role="region" aria-label={title}>
      <PanelHeader title={title} headingLevel={2} actions={headerActions} />
      {children}
    </Panel>
  );
}
