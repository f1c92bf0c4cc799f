import { cn } from '@velto/ui';
import { useViewportStore, ViewportPortal } from '@xyflow/react';
import { memo, useMemo, type CSSProperties } from 'react';
import { useAir } from '../air-context.ts';
import type { Box } from '../plane/cards.ts';
import { INSETS } from '../plane/geometry.ts';
import { usePlaneValue } from '../plane/plane-state.ts';
import { frameMembers, placeFrames, type FramePlace } from './frame-bounds.ts';
import { resolveTone } from './frame-tones.ts';
import { FrameLabel } from './FrameLabel.tsx';

/** A frame takes no pointer but on its label, so the plane can be panned from inside it. */
const FrameRegion = memo(function FrameRegion({
  frame,
  members,
  x,
  y,
  width,
  height,
}: Omit<FramePlace, 'bounds'> & Box) {
  // Above a zoomed chat the label would lie under the bar at the top. Taken out, it would end a drag that leads there.
  const zoomedId = usePlaneValue((state) => state.zoomedId);
  const isUnderBar = useViewportStore(({ transform: [, top, zoom] }) => y * zoom + top < INSETS.top);
  const isHidden = isUnderBar && members.some(({ id }) => id === zoomedId);
  return (
    <div
      data-air-frame={frame.id}
      className={cn(
        'pointer-events-none absolute -z-1 rounded-[28px] border-[length:calc(1px*var(--air-unit))] border-(--tone)/45 bg-(--tone)/6',
        isHidden && '*:invisible',
      )}
      style={{ translate: `${x}px ${y}px`, width, height, '--tone': resolveTone(frame.tone) } as CSSProperties}
    >
      <FrameLabel frame={frame} members={members} />
    </div>
  );
});

export function AirFrames() {
  const { canvas } = useAir();
  const cards = usePlaneValue((state) => state.cards);
  const boxes = usePlaneValue((state) => state.boxes);
  const frames = useMemo(() => frameMembers(canvas, cards), [canvas, cards]);
  return (
    <ViewportPortal>
      {placeFrames(frames, boxes).map(({ frame, members, bounds }) => (
        <FrameRegion key={frame.id} frame={frame} members={members} {...bounds} />
      ))}
    </ViewportPortal>
  );
}
