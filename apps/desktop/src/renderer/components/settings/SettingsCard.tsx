/*
 * Draws the card that settings rows lie in, and puts a thin line between neighbouring children
 * unless `divided` is off. SettingsCard passes its children through withDividers, which the radio
 * group shares; the content and footer blocks are for callers to lay inside a card.
 */
import { cn } from '@velto/ui';
import { Children, Fragment, isValidElement, type ReactNode } from 'react';
import { CARD_INSETS, CARD_SURFACE } from './settings-ui.ts';

interface BlockProps {
  children: ReactNode;
  className?: string;
}

interface SettingsCardProps extends BlockProps {
  divided?: boolean;
}

/** Keeps each child's own key, so that a row that appears doesn't make its neighbours start over. */
export function withDividers(children: ReactNode): ReactNode {
  // toArray drops null, undefined and booleans, so index counts only what is left: of null, A,
  // null, B, only B gets a line above it. A footer gets none, because it brings its own top
  // border.
  return Children.toArray(children).map((child, index) => {
    const element = isValidElement(child) ? child : undefined;
    return (
      <Fragment key={element?.key ?? index}>
        {index > 0 && element?.type !== SettingsCardFooter && (
          <div data-slot="settings-divider" className="bg-line mx-4 h-px" />
        )}
        {child}
      </Fragment>
    );
  });
}

export function SettingsCard({ children, className, divided = true }: SettingsCardProps) {
  return <div className={cn(CARD_SURFACE, className)}>{divided ? withDividers(children) : children}</div>;
}

export function SettingsCardContent({ children, className }: BlockProps) {
  return <div className={cn(CARD_INSETS, className)}>{children}</div>;
}

export function SettingsCardFooter({ children, className }: BlockProps) {
  return (
    <div
      className={cn(
        'border-line bg-fill-1 flex flex-wrap items-center justify-end gap-2 border-t px-4 py-3',
        className,
      )}
    >
      {children}
    </div>
  );
}
