/*
 * Shows a pile of up to three images, of which the top one follows a drag sideways. The parent
 * owns the current index: a swipe or an arrow key merely reports the wanted one, and the pile
 * changes when it comes back as a prop. The drag is the sole local state, and lives from pointer
 * down until the capture is lost.
 */
import { useState, type KeyboardEvent, type PointerEvent } from 'react';

export interface ImageCard {
  src: string;
  label?: string;
  /** Width by height. */
  ratio?: number;
}

interface ImageCardStackProps {
  items: ImageCard[];
  currentIndex: number;
  onIndexChange: (index: number) => void;
  /** In degrees, of the cards behind. */
  maxRotate?: number;
  maxHeight?: number;
}

/**
 * In pixels. A drag of exactly this much or less lets the card slide back.
 */
const SWIPE_DISTANCE = 60;
const VISIBLE_CARDS = 3;

/** A swipe on the top card, or an arrow key, brings the next one. */
export function ImageCardStack({
  items,
  currentIndex,
  onIndexChange,
  maxRotate = 5,
  maxHeight = 320,
}: ImageCardStackProps) {
  const [drag, setDrag] = useState<{ from: number; by: number }>();
  // Adding the length keeps the remainder from going negative: from 0 back by 1 in a list of 4
  // gives 3.
  const step = (by: number) => onIndexChange((currentIndex + by + items.length) % items.length);
  const grab = ({ currentTarget, pointerId, clientX }: PointerEvent) => {
    // With the capture, moves keep arriving outside the stack, and its loss ends the drag both on
    // release and when the browser cancels the pointer.
    currentTarget.setPointerCapture(pointerId);
    setDrag({ from: clientX, by: 0 });
  };
  const release = () => {
    // A drag of -80, to the left, steps by +1, so the sign is turned round.
    if (drag && Math.abs(drag.by) > SWIPE_DISTANCE) step(-Math.sign(drag.by));
    setDrag(undefined);
  };
  const stepByKey = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft' || key === 'ArrowRight') step(key === 'ArrowLeft' ? -1 : 1);
  };
  return (
    <div
      tabIndex={0}
      className="isolate grid cursor-grab touch-pan-y place-items-center select-none"
      onKeyDown={stepByKey}
      onPointerDown={grab}
      onPointerMove={({ clientX }) => drag && setDrag({ ...drag, by: clientX - drag.from })}
      onLostPointerCapture={release}
    >
      {items.map(({ src, label, ratio }, index) => {
        // Distance behind the top card, running round the end: with 5 items and the last one
        // current, item 0 has depth 1.
        const depth = (index - currentIndex + items.length) % items.length;
        if (depth >= VISIBLE_CARDS) return null;
        const transform =
          depth === 0 ? `translateX(${drag?.by ?? 0}px)` : `rotate(${depth % 2 ? maxRotate : -maxRotate}deg)`;
        return (
          <img
            key={index}
            src={src}
            alt={depth === 0 ? label : ''}
            draggable={false}
            className={`ring-line col-start-1 row-start-1 rounded-lg object-cover ring-1 ${drag ? '' : 'transition-transform'}`}
            style={{ height: maxHeight * 0.9, aspectRatio: ratio, zIndex: -depth, transform }}
          />
        );
      })}
    </div>
  );
}
