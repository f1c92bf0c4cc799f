import { copyFileSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, readTextFile, stampOfFile, tryReadJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { createPauses } from '../../utils/pauses.ts';
import { namesIn } from '../../utils/disk/names-in.ts';
import { notePassedOverFile } from '../../utils/disk/passed-over-files.ts';
import { readForChange } from '../../utils/disk/read-for-change.ts';
import { openPath } from '../../workspaces/inside.ts';
import { canvasForm } from '../../workspaces/forms.ts';
import { hideFolder } from '../../workspaces/git-ignore.ts';
import { isFileOfForm } from '../../workspaces/places.ts';
import { isRecordOurs, listRecords, removeLargeRecord } from '../../workspaces/records.ts';
import { abstractName, countCanvasNodes, emptyCanvas, newBlockId } from '../canvas.ts';
import { compact } from '../../utils/compact.ts';
import type { AirCanvas, AirCanvasSummary } from '../types.ts';
import { isStoredCanvas, lostMembers, toCanvas } from './canvas-record.ts';
import { CANVAS_FILE, canvasWritten, getCanvasPath, requireStorableId, writeJson } from './paths.ts';

/** The file as it was before members that can't be read were left out of it. */
export const UNREPAIRED_FILE = 'canvas.unrepaired.json';
/** That a canvas is in the bin, or has another name, where its own file can't be read and so can't take it. */
const MARKS_FILE = 'canvas.binned.json';
const MIGRATED_SUFFIX = '.migrated';

const fileOf = (root: string, canvasId: string) => getCanvasPath(root, canvasId, CANVAS_FILE);
const marksFileOf = (root: string, canvasId: string) => getCanvasPath(root, canvasId, MARKS_FILE);

export const canvasExists = (root: string, canvasId: string): boolean =>
  isRecordOurs(root, 'canvas', requireStorableId(canvasId));

export const listCanvasIds = (root: string): string[] => listRecords(root, 'canvas');

const SESSION_ID = /"sessionId"\s*:\s*"([^"]+)"/g;

/** By file, as long as it is the same: a canvas can hold megabytes, and the list shows a line of it. */
const summaries = new Map<string, { stamp: string; summary: AirCanvasSummary }>();

function summaryOf(root: string, id: string): AirCanvasSummary {
  const file = fileOf(root, id);
  const stamp = [file, marksFileOf(root, id)].map(stampOfFile).join();
  const known = summaries.get(file);
  if (known?.stamp === stamp) return known.summary;
  const summary = readSummary(root, id);
  summaries.set(file, { stamp, summary });
  return summary;
}

/** Of a damaged one what is left to tell. */
function salvage(root: string, id: string): AirCanvas {
  const [beginning = ''] = (readTextFile(fileOf(root, id)) ?? '').split('"blocks"', 1);
  const [, name] = /"name"\s*:\s*"([^"\\]+)"/.exec(beginning) ?? [];
  return { ...emptyCanvas(0), name, ...readMarks(root, id) };
}

function readMarks(root: string, id: string): Partial<AirCanvas> {
  const marks = tryReadJsonFileSync(marksFileOf(root, id));
  return isRecord(marks) ? marks : {};
}

function readSummary(root: string, id: string): AirCanvasSummary {
  const stored = tryReadJsonFileSync(fileOf(root, id));
  const isSound = isStoredCanvas(stored);
  if (!isSound) notePassedOverFile(fileOf(root, id));
  const canvas = isSound ? toCanvas(stored, id, 0) : salvage(root, id);
  const { name, icon, updatedAt, deletedAt } = canvas;
  return compact({ id, name, icon, updatedAt, blockCount: countCanvasNodes(canvas), deletedAt });
}

export async function listCanvases(root: string, { binned = false } = {}): Promise<AirCanvasSummary[]> {
  const pause = createPauses();
  const all: AirCanvasSummary[] = [];
  for (const id of listCanvasIds(root)) {
    all.push(summaryOf(root, id));
    await pause();
  }
  return all
    .filter(({ deletedAt }) => binned === (deletedAt !== undefined))
    .toSorted((a, b) => b.updatedAt - a.updatedAt);
}

/** A missing canvas is an empty one. A damaged one throws, so that nothing is ever saved over it. */
export function loadCanvas(root: string, canvasId: string, now = Date.now()): AirCanvas {
  const stored = readForChange(fileOf(root, canvasId), isStoredCanvas);
  if (!stored) return { ...emptyCanvas(now), id: canvasId };
  const canvas = toCanvas(stored, canvasId, now);
  for (const block of canvas.blocks) if (block.files) block.files = block.files.map((path) => openPath(root, path));
  return canvas;
}

export function saveCanvas(root: string, canvasId: string, canvas: AirCanvas): AirCanvas {
  const stored = readForChange(fileOf(root, canvasId), isStoredCanvas);
  const previous = stored && toCanvas(stored, canvasId, 0);
  if (previous && lostMembers(stored, previous))
    writeJson(root, canvasId, getCanvasPath(root, canvasId, UNREPAIRED_FILE), stored);
  const saved = toCanvas(canvas, canvasId, Date.now());
  saved.updatedAt = Math.max(saved.updatedAt, (previous?.updatedAt ?? 0) + 1);
  writeJson(root, canvasId, fileOf(root, canvasId), saved);
  return saved;
}

export function createCanvas(root: string, name: string): AirCanvas {
  return saveCanvas(root, newBlockId(), { ...emptyCanvas(Date.now()), name: name.trim() });
}

/** To rename, mark or bin a canvas is no work on it, so it keeps its place in the list. */
function setFields(root: string, canvasId: string, fields: Partial<AirCanvas>): void {
  // The canvas's file stays as it is, since somebody may want to mend it.
  if (isCanvasDamaged(root, canvasId))
    return writeJson(root, canvasId, marksFileOf(root, canvasId), { ...readMarks(root, canvasId), ...fields });
  const stored = readForChange(fileOf(root, canvasId), isStoredCanvas);
  if (stored) writeJson(root, canvasId, fileOf(root, canvasId), { ...stored, ...fields });
}

export const renameCanvas = (root: string, canvasId: string, name: string): void =>
  setFields(root, canvasId, { name: name.trim() || undefined });
export const setCanvasIcon = (root: string, canvasId: string, icon: string | null): void =>
  setFields(root, canvasId, { icon: icon || undefined });
export const setCanvasBinned = (root: string, canvasId: string, binned: boolean): void =>
  setFields(root, canvasId, { deletedAt: binned ? Date.now() : undefined });

export const isCanvasDamaged = (root: string, canvasId: string): boolean =>
  canvasExists(root, canvasId) && !isStoredCanvas(tryReadJsonFileSync(fileOf(root, canvasId)));

/** In no order. Of what can't be read, each text counts that may be an id: what nobody names is deleted. */
export function readSessionIds(root: string, canvasId: string): string[] {
  const files = [fileOf(root, canvasId), getCanvasPath(root, canvasId, UNREPAIRED_FILE)];
  return files.flatMap((file) => Array.from((readTextFile(file) ?? '').matchAll(SESSION_ID), ([, id]) => id!));
}

export async function destroyCanvas(root: string, canvasId: string): Promise<void> {
  if (!canvasExists(root, canvasId)) return;
  if (summaryOf(root, canvasId).deletedAt === undefined) throw new Error('Air: only a binned canvas can be destroyed.');
  // A write that is still on its way would bring the canvas back.
  await canvasWritten(root, canvasId).catch(() => {});
  await removeLargeRecord(root, 'canvas', canvasId);
}

/** Older versions kept one canvas for the whole workspace. */
export function migrateLegacyCanvas(root: string, newId: string): string | undefined {
  const legacyFile = join(root, 'air', CANVAS_FILE);
  if (!isFileOfForm(legacyFile, canvasForm) || listCanvasIds(root).length > 0) return undefined;
  const legacy = tryReadJsonFileSync(legacyFile);
  if (!isRecord(legacy) || !Array.isArray(legacy.blocks)) return undefined;
  const legacyBlocks = join(root, 'air', 'blocks');
  hideFolder(getCanvasPath(root, newId));
  mkdirSync(getCanvasPath(root, newId, 'blocks'), { recursive: true });
  const answers = namesIn(legacyBlocks).filter((file) => file.endsWith('.json'));
  for (const name of answers) copyFileSync(join(legacyBlocks, name), getCanvasPath(root, newId, 'blocks', name));
  // Only now: once a canvas exists, nothing is migrated again.
  const canvas = { edges: [], ...legacy, id: newId, name: legacy.name || abstractName() };
  atomicWriteFileSync(fileOf(root, newId), JSON.stringify(canvas, null, 2));
  for (const name of answers) rmSync(join(legacyBlocks, name), { force: true });
  if (namesIn(legacyBlocks).length === 0) rmSync(legacyBlocks, { recursive: true, force: true });
  renameSync(legacyFile, legacyFile + MIGRATED_SUFFIX);
  return newId;
}
