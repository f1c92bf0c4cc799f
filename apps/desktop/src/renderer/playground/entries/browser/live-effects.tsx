/*
 * Draws what is laid over a mock page while an agent works on it: a border, a status chip and a
 * cursor. Border style and corner radii come from a shared module, so the preview follows the
 * values defined there. The overlay depends on the agent's state, whereas the pulse loops for as
 * long as it is mounted. The layers are positioned absolutely with pointer events off, so they
 * need a positioned parent and let clicks through to the page.
 */
import { AnimatePresence, motion } from 'motion/react';
import { BROWSER_LIVE_FX_BORDER, getBrowserLiveFxCornerRadii } from '../../../../shared/browser-live-fx.ts';
import { isMac, isWindows } from '../../../lib/platform.ts';

/**
 * 'idle' means no overlay. On the way back to it, `AnimatePresence` keeps the leaving overlay in
 * the tree until its 0.2 s fade has finished.
 */
export type AgentVisualState = 'idle' | 'active' | 'failed';

/**
 * Worked out once at load; whatever is neither Mac nor Windows gets the Linux corners.
 */
const CORNERS = getBrowserLiveFxCornerRadii(isMac ? 'darwin' : isWindows ? 'win32' : 'linux');
/**
 * The polygon is in percentages and so scales with the box: at 18 by 22 its rightmost point, 100%
 * 67%, lies at about (18, 14.7), and the tip stays at the top left corner.
 */
const ARROW = {
  background: 'black',
  borderRadius: 2,
  outline: '1px solid rgb(255 255 255 / 75%)',
  clipPath: 'polygon(0% 0%, 0% 100%, 34% 73%, 51% 100%, 66% 94%, 48% 67%, 100% 67%)',
};
const CHIP = { background: 'rgba(2, 6, 23, 0.82)', color: 'rgba(236, 254, 255, 0.95)', fontFamily: 'system-ui' };
const LABELS = { active: 'Velto are working…', failed: 'Action failed — verify refs and retry' };
/**
 * Pixels from the overlay's top left corner. The arrow's box starts 2 px before it on both axes,
 * at 380 and 244.
 */
const CURSOR = { x: 382, y: 246 };
const LOOP = { ease: 'easeInOut', repeat: Infinity } as const;

/** The shadow stands on a box around the shape, which would clip it. */
const Arrow = ({ width, height, blur }: { width: number; height: number; blur: number }) => (
  <div style={{ filter: `drop-shadow(0 0 ${blur}px rgb(0 0 0 / 35%))` }}>
    <div style={{ ...ARROW, width, height }} />
  </div>
);

export function BrowserEdgeShaderFx({ rounded = false }: { rounded?: boolean }) {
  const { width, style, color, boxShadow } = BROWSER_LIVE_FX_BORDER;
  // CSS reads four radii clockwise from the top left, so their order matters.
  const borderRadius = rounded
    ? `${CORNERS.topLeft} ${CORNERS.topRight} ${CORNERS.bottomRight} ${CORNERS.bottomLeft}`
    : 0;
  return (
    <div
      className="pointer-events-none absolute inset-0"
      style={{ borderWidth: width, borderStyle: style, borderColor: color, boxShadow, borderRadius }}
    />
  );
}

/** What lies over a page while an agent drives it. */
export const AgentOverlay = ({ state }: { state: AgentVisualState }) => (
  <AnimatePresence>
    {state !== 'idle' && (
      <motion.div
        className="pointer-events-none absolute inset-0"
        initial={{ opacity: 0 }}
        animate={{ opacity: 1 }}
        exit={{ opacity: 0 }}
        transition={{ duration: 0.2, ease: 'easeOut' }}
      >
        <BrowserEdgeShaderFx rounded />
        <p className="absolute top-2 right-2 rounded-[7px] px-2 py-1 text-xs backdrop-blur-[4px]" style={CHIP}>
          {LABELS[state]}
        </p>
        {state === 'active' && (
          <motion.div
            className="absolute"
            style={{ left: CURSOR.x - 2, top: CURSOR.y - 2 }}
            initial={{ opacity: 0, scale: 0.95 }}
            animate={{ opacity: 1, scale: 1 }}
            transition={{ duration: 0.16, ease: 'easeOut' }}
          >
            <Arrow width={18} height={22} blur={8} />
          </motion.div>
        )}
      </motion.div>
    )}
  </AnimatePresence>
);

/**
 * Every keyframe list has five points and ends where it begins, so a repeat shows no jump; a new
 * point has to go into all lists of its element to keep them in step. The ring's path is the
 * arrow's moved by 7 px on both axes, 213 and 173 against 220 and 180. Their loops last 2.8 s and
 * 6 s, however, so the ring runs ahead of the arrow.
 */
export const CursorPulse = () => (
  <div className="pointer-events-none absolute inset-0">
    <motion.div
      className="absolute"
      animate={{ x: [220, 300, 430, 330, 220], y: [180, 260, 240, 350, 180], rotate: [0, 2, -3, 1, 0] }}
      transition={{ ...LOOP, duration: 6 }}
    >
      <Arrow width={20} height={24} blur={12} />
    </motion.div>
    <motion.div
      className="absolute size-10 rounded-full border-2 border-[rgb(34_211_238/65%)]"
      initial={{ x: 213, y: 173, opacity: 0.75, scale: 0.55 }}
      animate={{
        x: [213, 293, 423, 323, 213],
        y: [173, 253, 233, 343, 173],
        opacity: [0.68, 0.16, 0.68, 0.16, 0.68],
        scale: [0.6, 1.5, 0.6, 1.5, 0.6],
      }}
      transition={{ ...LOOP, duration: 2.8 }}
    />
  </div>
);
