import type { AirBlock } from '@velto/shared/air/spec';
import type { AirOutputs } from '../state/canvas-answers.ts';

/** Below it, whole cards make the plane stutter. */
export const LOD_SCALE = 0.4;

const CROWD = 80;

const SCALE_STEPS = [1, 0.75, 0.55, LOD_SCALE, 0.28, 0.2, 0.14];
const PREVIEW_LENGTH = 600;

export const isSimplified = (scale: number, isZoomTarget: boolean): boolean => scale < LOD_SCALE && !isZoomTarget;

/** So many cards can be in view that even glyphs are too much. */
export const isDistant = (scale: number, cardCount: number): boolean => scale < LOD_SCALE && cardCount > CROWD;

/** What keeps its size on screen follows the zoom in steps, or each frame of a zoom would lay out all of it anew. */
export const coarseScale = (zoom: number): number => SCALE_STEPS.find((step) => step <= zoom + 1e-6) ?? 0.1;

/** The last thing said in a node, without its code. */
export function glyphPreview(blocks: readonly AirBlock[], outputs: AirOutputs): string | undefined {
  for (const { id, prompt } of blocks.toReversed()) {
    const text = (outputs[id] ?? prompt)
      .replace(/```[\s\S]*?```/g, ' ')
      .replace(/\n{3,}/g, '\n\n')
      .trim();
    if (text) return text.slice(0, PREVIEW_LENGTH);
  }
  return undefined;
}
