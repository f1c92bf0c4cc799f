/*
 * Lays out buttons as joined segments of one rounded bar. `BarShell` draws the frame and the
 * dividing lines in a light or a dark look, and the two exported bars choose between them. The
 * buttons come from the callers, styled with the class strings exported here, which have to suit
 * the look of the bar.
 */
import { cn, Hint } from '@velto/ui';
import { FolderPlus } from 'lucide-react';
import type { ReactNode } from 'react';

/**
 * The outline is drawn inwards, because the shell hides what overflows and would cut off one that
 * lies outside.
 */
const SEGMENT =
  'flex h-full items-center justify-center gap-1.5 font-medium whitespace-nowrap select-none -outline-offset-2 transition-colors duration-100 disabled:pointer-events-none disabled:opacity-50 [&>svg]:size-3.5 [&>svg]:shrink-0';

/** Classes for the buttons that callers put into the bars. */
export const segmentedButton = `${SEGMENT} text-muted hover:bg-fill-1 hover:text-foreground min-w-0 flex-1 px-2 text-sm`;
/**
 * For the dark bar, whose ground is the foreground colour: hovering lightens or darkens it with a
 * little of the background colour.
 */
export const panelPrimaryButton = `${SEGMENT} hover:bg-background/15 w-full px-3`;
export const panelSecondaryIcon = `${SEGMENT} hover:bg-background/15 w-10 shrink-0`;

/**
 * The dividers fall between direct child elements, so each segment has to be one of its own,
 * without a common wrapper.
 */
function BarShell({ dark, className, children }: { dark?: boolean; className?: string; children: ReactNode }) {
  const look = dark
    ? 'bg-foreground text-background divide-background/20 h-[34px]'
    : 'border-line-strong divide-line-strong h-[30px] border';
  return (
    <div className={cn('shrink-0 px-2 py-1', className)}>
      <div className={cn('flex w-full divide-x overflow-hidden rounded-md', look)}>{children}</div>
    </div>
  );
}

/** A row of equal segments at the head of a list. */
export const SegmentedBar = (props: { children: ReactNode; className?: string }) => <BarShell {...props} />;

interface PanelActionBarProps {
  primary: ReactNode;
  secondary?: ReactNode;
  onNewFolder?: () => void;
  newFolderLabel?: string;
  className?: string;
}

/** A list's way to create something, with smaller ways beside it. */
export function PanelActionBar({ primary, secondary, onNewFolder, newFolderLabel, className }: PanelActionBarProps) {
  // Undefined without a handler, and then neither the button nor its tooltip is drawn.
  const newFolder = onNewFolder && (
    <button type="button" aria-label={newFolderLabel} className={panelSecondaryIcon} onClick={onNewFolder}>
      <FolderPlus />
    </button>
  );
  // Only the primary part grows; the others keep their width beside it. The label serves both
  // screen readers and the tooltip, which is left out when there is none.
  return (
    <BarShell dark className={className}>
      <div className="min-w-0 flex-1">{primary}</div>
      {secondary}
      {newFolder && newFolderLabel ? (
        <Hint label={newFolderLabel} side="bottom">
          {newFolder}
        </Hint>
      ) : (
        newFolder
      )}
    </BarShell>
  );
}
