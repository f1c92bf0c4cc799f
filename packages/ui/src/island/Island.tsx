/*
 * Draws a floating dialog that takes the size of its active view, and moves it in from a source
 * and back out. The active view measures itself and reports through a context; the island animates
 * its surface to that size and passes it on to the caller. Presence drives the movement: it starts
 * on mount, and leaving ends with the call that lets `AnimatePresence` unmount the island. While
 * mounted, the island is registered as a layer, through which Escape reaches `onBack` or
 * `onClose`.
 */
import { AnimatePresence, motion, useAnimate, usePresence, useReducedMotion } from 'motion/react';
import {
  createContext,
  use,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ReactNode,
} from 'react';
import { cn } from '../cn.ts';
import { useRegisterDismissibleLayer } from '../layers.ts';
import { FLOATING_SURFACE } from '../widgets/surface.ts';

export interface IslandActiveViewSize {
  width: number;
  height: number;
}

/** A rectangle of the window, such as that of the selection that the island is about. */
export interface IslandMorphTarget extends IslandActiveViewSize {
  x: number;
  y: number;
}

/** Where the island comes from and goes back to, seen from its own place or from the target. 0° is to the right. */
export interface IslandSourceOffset {
  angleDeg: number;
  distancePx: number;
  startScale: number;
}

interface IslandProps {
  label: string;
  activeViewId: string;
  sourceOffset?: IslandSourceOffset;
  morphFrom?: IslandMorphTarget;
  onActiveViewSizeChange?: (size: IslandActiveViewSize) => void;
  /** Escape steps back while this is given, and closes otherwise. */
  onBack?: () => void;
  onClose: () => void;
  /** One `IslandContentView` for each view. */
  children: ReactNode;
}

const SPRING = { type: 'spring', duration: 0.4, bounce: 0.15 } as const;
const AT_ONCE = { duration: 0 };
/**
 * Screen y grows downwards, so 90° and 8 px mean a start 8 px below the island's place.
 */
const FROM_BELOW: IslandSourceOffset = { angleDeg: 90, distancePx: 8, startScale: 0.9 };
const LAYER_PRIORITY = 200;

/**
 * Empty outside an island, where no view is active, since no `id` equals undefined.
 */
const Views = createContext<{ activeViewId?: string; onMeasure?: (size: IslandActiveViewSize) => void }>({});

/**
 * Gives the shift that lays the centre of `home` on that of `target`, plus the offset. With `home`
 * 300×100 at (100, 200), `target` 40×20 at (200, 100) and the default offset, x is 100 - 130 = -30
 * and y is -100 - 40 + 8 = -132. Where both are the same rectangle, just the offset is left.
 */
function sourcePose(home: IslandMorphTarget, target: IslandMorphTarget, offset: IslandSourceOffset) {
  const angle = (offset.angleDeg * Math.PI) / 180;
  return {
    x: target.x - home.x + (target.width - home.width) / 2 + Math.cos(angle) * offset.distancePx,
    y: target.y - home.y + (target.height - home.height) / 2 + Math.sin(angle) * offset.distancePx,
    scale: offset.startScale,
  };
}

function useComingAndGoing(
  { sourceOffset = FROM_BELOW, morphFrom }: IslandProps,
  transition: typeof SPRING | typeof AT_ONCE,
) {
  const [scope, animate] = useAnimate<HTMLDivElement>();
  const [isPresent, remove] = usePresence();
  // Reads the newest props, yet a change of them starts no movement, since the effect depends on
  // presence alone.
  const travel = useEffectEvent((isComing: boolean) => {
    // The parent stays in place while the island moves.
    const home = scope.current.parentElement!.getBoundingClientRect();
    const { x, y, scale } = sourcePose(home, morphFrom ?? home, sourceOffset);
    // Coming names both ends. Going names just the goal, so an island closed halfway leaves from
    // where it is, and `remove` waits for the end, or the island would vanish before it has moved.
    if (isComing) animate(scope.current, { x: [x, 0], y: [y, 0], scale: [scale, 1], opacity: [0, 1] }, transition);
    else void animate(scope.current, { x, y, scale, opacity: 0 }, transition).then(() => remove?.());
  });
  useLayoutEffect(() => travel(isPresent), [isPresent]);
  return scope;
}

/** Floats and shows one view at a time, taking on its size. Inside an `AnimatePresence` it also leaves as it came. */
export function Island(props: IslandProps) {
  const { label, activeViewId, onActiveViewSizeChange, onBack, onClose, children } = props;
  const id = useId();
  const transition = useReducedMotion() ? AT_ONCE : SPRING;
  const [size, setSize] = useState<IslandActiveViewSize>();
  const scope = useComingAndGoing(props, transition);
  // Registering a new object moves the layer to the top, so this one is rebuilt only when the id
  // or a callback changes.
  const layer = useMemo(() => {
    // True tells the registry that the step was taken, so that the same Escape doesn't close the
    // island too.
    const back = () => {
      onBack?.();
      return true;
    };
    return {
      id,
      type: 'island' as const,
      priority: LAYER_PRIORITY,
      close: onClose,
      canBack: () => Boolean(onBack),
      back,
    };
  }, [id, onBack, onClose]);
  useRegisterDismissibleLayer(layer);
  const onMeasure = (measured: IslandActiveViewSize) => {
    setSize(measured);
    onActiveViewSizeChange?.(measured);
  };
  // The outer box keeps the place that poses are measured from, the dialog is moved and scaled,
  // and the surface has its size animated. The views are positioned absolutely and give the
  // surface no size of their own, which is why they have to be measured.
  return (
    <div>
      <div
        ref={scope}
        role="dialog"
        aria-label={label}
        data-ca-island-dialog="true"
        data-state="open"
        className="opacity-0"
      >
        <motion.div
          className={cn(FLOATING_SURFACE, 'relative overflow-clip rounded-xl')}
          animate={{ ...size }}
          transition={transition}
        >
          <Views value={{ activeViewId, onMeasure }}>{children}</Views>
        </motion.div>
      </div>
    </div>
  );
}

export function IslandContentView({
  id,
  className,
  children,
}: {
  id: string;
  className?: string;
  children: ReactNode;
}) {
  const { activeViewId, onMeasure } = use(Views);
  const isActive = id === activeViewId;
  const view = useRef<HTMLDivElement>(null);
  // The offset size, since the bounding box shrinks with the island's scale.
  const measure = useEffectEvent((element: HTMLElement) =>
    onMeasure?.({ width: element.offsetWidth, height: element.offsetHeight }),
  );
  // `observe` also reports once at the start, which gives the first size. A view that stops being
  // active is disconnected, so while it fades out it can't overwrite the size of the next one.
  useLayoutEffect(() => {
    const element = view.current;
    if (!isActive || !element) return undefined;
    const observer = new ResizeObserver(() => measure(element));
    observer.observe(element);
    return () => observer.disconnect();
  }, [isActive]);
  // The first view stands there at once. Later ones fade in over the leaving one, which stays
  // mounted until its exit is over.
  return (
    <AnimatePresence initial={false}>
      {isActive && (
        <motion.div
          ref={view}
          className={cn('absolute top-1/2 left-1/2 w-max -translate-1/2', className)}
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: 0.15 }}
        >
          {children}
        </motion.div>
      )}
    </AnimatePresence>
  );
}
