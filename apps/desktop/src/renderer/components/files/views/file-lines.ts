/*
 * Cuts groups of files into the lines of a list or grid. measureLayout first derives the number of
 * columns from the width; toLines and filesOf must then both get that same number, since a line
 * stores only where its files start and not how many it holds.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import type { FileGroup } from '../../../lib/workspace-files.ts';

export const GRID_MARGIN = 12;
export const HEADING_HEIGHT = 36;

/** Rows of one height, or square cells of at least `cell` pixels. */
export type FileLayout = { rowHeight: number } | { cell: number; gap: number; captionHeight?: number };

/** A group's heading, or the files from `start` on that stand side by side. */
export interface FileLine {
  group: FileGroup;
  start?: number;
}

export function measureLayout(layout: FileLayout, width: number): { columns: number; height: number } {
  if ('rowHeight' in layout) return { columns: 1, height: layout.rowHeight };
  const { cell, gap, captionHeight = 0 } = layout;
  // The last column needs no gap after it, so one gap is added to the room. A width of 514 with
  // cell 120 and gap 10 gives 514 - 24 + 10 = 500, so 3 columns and a height of 167, gap included.
  // A width of 0 falls back to the cell size and one column.
  const room = Math.max(width - 2 * GRID_MARGIN + gap, cell);
  const columns = Math.max(1, Math.floor(room / (cell + gap)));
  return { columns, height: Math.round(room / columns) + captionHeight };
}

export function toLines(groups: readonly FileGroup[], columns: number, collapsed?: ReadonlySet<string>): FileLine[] {
  const lines: FileLine[] = [];
  for (const group of groups) {
    if (group.label !== undefined) lines.push({ group });
    // Comes after the heading was added, so a collapsed group can still be opened again by it.
    if (collapsed?.has(group.key)) continue;
    // Seven files in 3 columns give the starts 0, 3 and 6; an empty group gives none.
    for (let start = 0; start < group.files.length; start += columns) lines.push({ group, start });
  }
  return lines;
}

/**
 * A heading has no start and so no files. The slice ends with the group, so the last line may be
 * shorter than the others.
 */
export const filesOf = ({ group, start }: FileLine, columns: number): WorkspaceFile[] =>
  start === undefined ? [] : group.files.slice(start, start + columns);
