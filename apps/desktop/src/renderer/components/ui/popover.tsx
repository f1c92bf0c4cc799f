/*
 * Wraps the Base UI popover in the app's look, with a root, a trigger that renders the caller's
 * element, and a content part that brings its own portal and positioner.
 */
import { Popover as Base } from '@base-ui/react/popover';
import { cn, FLOATING_SURFACE, POPUP_LAYER, type PartProps, type TriggerElement } from '@velto/ui';
import { giveBackFocus } from '@velto/ui/focus';

export const Popover = Base.Root;

export function PopoverTrigger({ children }: { children: TriggerElement }) {
  return <Base.Trigger data-slot="popover-trigger" render={children} />;
}

/** `anchor` is an element or a reference to stand at in place of the trigger. */
type Placement = Pick<
  PartProps<typeof Base.Positioner>,
  'side' | 'align' | 'sideOffset' | 'sticky' | 'collisionPadding' | 'anchor'
>;

export function PopoverContent(props: PartProps<typeof Base.Popup> & Placement) {
  // Splits the props in two: placement goes to the positioner, and the rest goes to the popup. The
  // rest is spread last there, so a caller can replace the focus return, while its classes are
  // added to the default ones.
  const { side, align, sideOffset = 4, sticky, collisionPadding = 20, anchor, className, ...popup } = props;
  const placement = { side, align, sideOffset, sticky, collisionPadding, anchor };
  return (
    <Base.Portal>
      <Base.Positioner {...placement} className={POPUP_LAYER}>
        <Base.Popup
          data-slot="popover-content"
          finalFocus={giveBackFocus}
          className={cn(
            FLOATING_SURFACE,
            'max-h-(--available-height) w-[270px] max-w-(--available-width) overflow-y-auto p-3',
            className,
          )}
          {...popup}
        />
      </Base.Positioner>
    </Base.Portal>
  );
}
