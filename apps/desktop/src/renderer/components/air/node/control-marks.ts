/** Spread on what is used in its place: a press on it drags no node, a click on it zooms into none. */
export const CONTROL_MARKS = { 'data-no-dnd': 'true', 'data-node-control': 'true' } as const;
