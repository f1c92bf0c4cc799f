import { cn, FLOATING_SURFACE } from '@velto/ui';
import { GripHorizontal } from 'lucide-react';
import { useRef, useState, type CSSProperties, type PointerEvent, type ReactNode } from 'react';
import { followDrag } from '../ui/resize/follow-drag.ts';

const WIDTH = { min: 320, start: 400 };
const HEIGHT = { min: 280, grown: 520 };
/** What the grip and the composer take of the panel's height. */
const CHROME_HEIGHT = 190;
/** What a request of the agent leaves to the grip and the conversation. */
const BESIDE_REQUEST = 90;
const MARGIN = 8;

const page = () => document.documentElement.getBoundingClientRect();
const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max));

interface EditPanelProps {
  /** The panel grows with it until the user gives it a size. */
  contentHeight: number;
  action?: ReactNode;
  children: ReactNode;
}

/** A floating frame that can be moved and sized, but not out of the window. */
export function EditPanel({ contentHeight, action, children }: EditPanelProps) {
  const panel = useRef<HTMLDivElement>(null);
  const [offset, setOffset] = useState({ x: 0, y: 0 });
  const [chosen, setChosen] = useState<{ width: number; height: number }>();
  const natural = { width: WIDTH.start, height: clamp(contentHeight + CHROME_HEIGHT, HEIGHT.min, HEIGHT.grown) };
  // The popover is placed by this box. It stays as it was once the user takes over, or the panel would run away.
  const [frozen, setFrozen] = useState<typeof natural>();
  const size = chosen ?? frozen ?? natural;

  const follow = (onMove: (x: number, y: number, from: DOMRect) => void) => (press: PointerEvent<HTMLElement>) => {
    const from = panel.current!.getBoundingClientRect();
    setFrozen(frozen ?? natural);
    followDrag(press, (x, y) => onMove(x, y, from));
  };
  const move = follow((x, y, { left, top, right, bottom }) =>
    setOffset({
      x: offset.x + clamp(x, MARGIN - left, page().width - MARGIN - right),
      y: offset.y + clamp(y, MARGIN - top, page().height - MARGIN - bottom),
    }),
  );
  const resize = follow((x, y, { left, top }) =>
    setChosen({
      width: clamp(size.width + x, WIDTH.min, page().width - MARGIN - left),
      height: clamp(size.height + y, HEIGHT.min, page().height - MARGIN - top),
    }),
  );
  return (
    <div className="max-h-(--available-height) max-w-(--available-width)" style={frozen ?? natural}>
      <div
        ref={panel}
        className={cn('pointer-events-auto relative', !chosen && 'max-h-full max-w-full')}
        style={
          {
            ...size,
            left: offset.x,
            top: offset.y,
            '--request-max-height': `${size.height - BESIDE_REQUEST}px`,
          } as CSSProperties
        }
      >
        <div className={cn(FLOATING_SURFACE, 'flex size-full flex-col overflow-hidden rounded-[16px]')}>
          <div
            className="text-ghost grid h-8 shrink-0 cursor-grab touch-none place-items-center active:cursor-grabbing"
            onPointerDown={move}
          >
            <GripHorizontal className="size-4" />
          </div>
          {children}
        </div>
        <div className="absolute top-1 right-2">{action}</div>
        <div className="absolute -right-2 -bottom-2 size-6 cursor-nwse-resize touch-none" onPointerDown={resize} />
      </div>
    </div>
  );
}
