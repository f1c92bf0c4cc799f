import type { EntityColor } from '../colors/types.ts';

export type LabelValueType = 'string' | 'number' | 'date' | 'link';

/** Applies its label to a message that matches. */
export interface AutoLabelRule {
  pattern: string;
  /** "gi" when absent. */
  flags?: string;
  /** "$1", "$2" ... stand for the capture groups. */
  valueTemplate?: string;
  description?: string;
}

/** One node of a workspace's label tree. */
export interface LabelConfig {
  /** Unique across the whole tree, not only among siblings. */
  id: string;
  name: string;
  color?: EntityColor;
  /** Only a label with a value type takes a value. */
  valueType?: LabelValueType;
  children?: LabelConfig[];
  autoRules?: AutoLabelRule[];
}

/** `labels/config.json` of a workspace. */
export interface WorkspaceLabelConfig {
  version: number;
  labels: LabelConfig[];
}
