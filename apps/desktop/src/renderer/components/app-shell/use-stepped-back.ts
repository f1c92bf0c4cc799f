/*
 * Turns one flag, whether a fullscreen overlay is open, into an inline style with its transition.
 */
import { useAtomValue } from 'jotai';
import type { CSSProperties } from 'react';
import { fullscreenOverlayOpenAtom } from '../../atoms/overlays.ts';
import { overlayTransitionIn, overlayTransitionOut, scaleBackValues } from '../../lib/theme/overlay-animation.ts';

/** The shell's pose: it steps back while something fills the window. */
export function useSteppedBack(): CSSProperties {
  const isBehind = useAtomValue(fullscreenOverlayOpenAtom);
  const { duration, ease } = isBehind ? overlayTransitionIn : overlayTransitionOut;
  const timing = { transitionDuration: `${duration}s`, transitionTimingFunction: `cubic-bezier(${ease.join(',')})` };
  // The timing is returned even at rest. Without it the shell would jump back when the overlay
  // closes, instead of moving with overlayTransitionOut.
  if (!isBehind) return timing;
  const { scale, y, borderRadius } = scaleBackValues;
  return { ...timing, transform: `translateY(${y}px) scale(${scale})`, borderRadius, overflow: 'clip' };
}
