/** Narrower panels would cut off the composer. */
export const PANEL_MIN_WIDTH = 440;
