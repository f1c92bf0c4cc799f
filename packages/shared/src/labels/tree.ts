// Everything about label trees that needs no file; windows load this too.
export type { LabelConfig, LabelValueType } from './types.ts';
export { extractLabelId, formatLabelEntry, parseLabelEntry } from './values.ts';
export * from './nodes.ts';
export * from './display.ts';
export * from './session-labels.ts';
