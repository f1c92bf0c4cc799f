/*
 * Shows a cover cropped to a strip and lets the user drag it up or down to choose which part is
 * seen. During a drag the position lives in local state and the picture follows it; onMove hears
 * of it once, when the drag ends. Repositioning goes on over any number of drags until onDone.
 */
import { ClickToLoad } from '@velto/ui';
import { useRef, useState, type PointerEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { thumbnailUrl } from '../../../../../shared/thumbnail-url.ts';
import { Button } from '../../../ui/button.tsx';
import { followDrag } from '../../../ui/resize/follow-drag.ts';
import { CONTROL_MARKS } from '../control-marks.ts';

/** Older canvases hold a path. */
export const coverSrc = (cover: string): string =>
  /^(?:data|blob|thumbnail|https?):/.test(cover) ? cover : thumbnailUrl(cover);

interface CoverStripProps {
  cover: string;
  /**
   * A percentage from 0, the picture's top edge, to 100, its bottom edge.
   */
  coverY?: number;
  isRepositioning: boolean;
  onMove: (coverY: number) => void;
  onDone: () => void;
  /** Lies on the picture, except while that is being moved. */
  children: ReactNode;
}

export function CoverStrip({ cover, coverY = 50, isRepositioning, onMove, onDone, children }: CoverStripProps) {
  const { t } = useTranslation();
  // Set only during a drag, when it takes precedence over coverY.
  const [dragged, setDragged] = useState<number>();
  // The end of a drag reads the last position from here, because its callback would still see the
  // value of dragged from the render in which the drag began.
  const focal = useRef(coverY);
  const drag = (press: PointerEvent<HTMLElement>) => {
    const { height } = press.currentTarget.getBoundingClientRect();
    // A press that never moves then reports the present position, not that of an earlier drag.
    focal.current = coverY;
    const move = (_x: number, y: number) => {
      // Dragging down shows more of the top, so the percentage falls: from 50, a quarter of the
      // strip's height downwards gives 25. The clamp keeps the picture covering the strip.
      focal.current = Math.min(Math.max(coverY - (y / height) * 100, 0), 100);
      setDragged(focal.current);
    };
    followDrag(press, move, () => {
      onMove(Math.round(focal.current));
      setDragged(undefined);
    });
  };
  const src = coverSrc(cover);
  return (
    <div className="bg-fill-2 relative h-28 overflow-hidden rounded-t-[inherit]">
      <ClickToLoad address={src} label="">
        <img
          src={src}
          alt=""
          draggable={false}
          className="size-full object-cover"
          style={{ objectPosition: `50% ${dragged ?? coverY}%` }}
        />
      </ClickToLoad>
      <div className="pointer-events-none absolute inset-x-0 bottom-0 h-1/2 bg-linear-to-t from-[rgb(0_0_0/0.35)]" />
      {isRepositioning ? (
        <div {...CONTROL_MARKS}>
          <div className="absolute inset-0 cursor-grab touch-none active:cursor-grabbing" onPointerDown={drag} />
          <div className="pointer-events-none absolute inset-x-3 bottom-2 flex items-center justify-between text-[#fff]">
            {t('air.header.repositionHint')}
            <Button size="sm" className="pointer-events-auto" onClick={onDone}>
              {t('common.done')}
            </Button>
          </div>
        </div>
      ) : (
        children
      )}
    </div>
  );
}
