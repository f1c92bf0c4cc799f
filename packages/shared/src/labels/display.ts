import { cutText } from '../utils/cut-text.ts';
import type { LabelConfig } from './types.ts';

type Tree = readonly LabelConfig[];

interface LabelWithParentPath {
  label: LabelConfig;
  /** The names above the label, each followed by " / "; absent at the top level. */
  parentPath?: string;
}

export interface LabelTreeNode {
  fullId: string;
  segment: string;
  /** Absent for an id without a definition. */
  label?: LabelConfig;
  children: LabelTreeNode[];
}

export function flattenLabelsWithParentPath(tree: Tree, parentPath?: string): LabelWithParentPath[] {
  return tree.flatMap((label) => [
    parentPath === undefined ? { label } : { label, parentPath },
    ...flattenLabelsWithParentPath(label.children ?? [], `${parentPath ?? ''}${label.name} / `),
  ]);
}

const LONGEST_SHOWN_NAME = 100;

/** Names also come from models and files, and laying out an endless one takes a browser a fiftieth of a second. */
export function shortenLabelNames(tree: Tree): LabelConfig[] {
  return tree.map((label) => ({
    ...label,
    name:
      label.name.length > LONGEST_SHOWN_NAME ? `${cutText(label.name, LONGEST_SHOWN_NAME).next().value}…` : label.name,
    ...(label.children && { children: shortenLabelNames(label.children) }),
  }));
}

/** A copy in display order, which is the order that people gave the labels. */
export function sortLabelsForDisplay(tree: Tree): LabelConfig[] {
  return tree.map((label) => (label.children ? { ...label, children: sortLabelsForDisplay(label.children) } : label));
}

export function buildLabelTree(tree: Tree): LabelTreeNode[] {
  return tree.map((label) => ({
    fullId: label.id,
    segment: label.id,
    label,
    children: buildLabelTree(label.children ?? []),
  }));
}
