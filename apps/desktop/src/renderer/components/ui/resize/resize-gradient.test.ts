/*
 * Checks that the glow's centre stays 64 pixels from both ends, or halfway along a 100-pixel
 * handle.
 */
import { expect, it } from 'vitest';
import { getResizeGradientStyle } from './resize-gradient.ts';

it.each([
  [300, 600, 300],
  [5, 600, 64],
  [900, 600, 536],
  [90, 100, 50],
])('centres the glow for a pointer at %d of %d at %d', (pointer, height, centre) => {
  expect(getResizeGradientStyle(pointer, height).background).toContain(`36%, transparent) ${centre}px`);
});
