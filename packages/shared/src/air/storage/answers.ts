/*
 * Keeps the answer of each block in one file and its past answers in another next to it, newest
 * first and limited in number. An answer that is about to be replaced must first be pushed onto
 * the history, because writing the output overwrites it. The artefact and code come from the block
 * rather than the output file, so a past version joins both and restoring one hands those two back
 * to the caller.
 */
import { filesBelow } from '../../utils/disk/file-queue.ts';
import { tryReadJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { compact } from '../../utils/compact.ts';
import { keepHeight } from '../texts.ts';
import type { AirAnswerParts, AirBlock, AirBlockOutput, AirBlockVersion } from '../types.ts';
import { UNREPAIRED_FILE } from './canvases.ts';
import { filesOf, getCanvasPath, isStorableId, requireStorableId, writeJson } from './paths.ts';

export const MAX_BLOCK_VERSIONS = 20;

const outputFile = (root: string, canvasId: string, blockId: string) =>
  getCanvasPath(root, canvasId, 'blocks', `${requireStorableId(blockId)}.json`);
const historyFile = (root: string, canvasId: string, blockId: string) =>
  getCanvasPath(root, canvasId, 'blocks', `${requireStorableId(blockId)}.history.json`);

const isAnswer = (value: unknown): value is AirBlockVersion => isRecord(value) && typeof value.text === 'string';

/**
 * The id asked for overrides one stored in the file; a file without a text counts as no answer.
 */
export function readBlockOutput(root: string, canvasId: string, blockId: string): AirBlockOutput | undefined {
  const stored = tryReadJsonFileSync(outputFile(root, canvasId, blockId));
  return isAnswer(stored) ? { ...stored, blockId } : undefined;
}

export function writeBlockOutput(root: string, canvasId: string, output: AirBlockOutput): void {
  writeJson(root, canvasId, outputFile(root, canvasId, output.blockId), output);
}

/** The newest first. */
export function readBlockHistory(root: string, canvasId: string, blockId: string): AirBlockVersion[] {
  const stored = tryReadJsonFileSync(historyFile(root, canvasId, blockId));
  return Array.isArray(stored) ? stored.filter(isAnswer) : [];
}

export function writeBlockHistory(root: string, canvasId: string, blockId: string, versions: AirBlockVersion[]): void {
  writeJson(root, canvasId, historyFile(root, canvasId, blockId), versions.slice(0, MAX_BLOCK_VERSIONS));
}

export function pushBlockVersion(root: string, canvasId: string, blockId: string, version: AirBlockVersion): void {
  // A version with a blank text is still kept if it has an artefact or code.
  if (!version.text.trim() && !version.artefact && !version.code) return;
  writeBlockHistory(root, canvasId, blockId, [version, ...readBlockHistory(root, canvasId, blockId)]);
}

type Answered = Pick<AirBlock, 'id' | 'artefact' | 'code' | 'usage'>;

/** Before another answer takes its place. */
export function keepAnswerAsVersion(root: string, canvasId: string, { id, artefact, code, usage }: Answered): void {
  const current = readBlockOutput(root, canvasId, id);
  if (!current) return;
  const { blockId: _, ...answer } = current;
  pushBlockVersion(root, canvasId, id, { ...answer, artefact, code, costUsd: usage?.costUsd });
}

export function restoreBlockVersion(
  root: string,
  canvasId: string,
  block: Answered,
  version: AirBlockVersion,
): AirAnswerParts {
  if (!isAnswer(version)) throw new Error('Air: that is no past answer.');
  const { text, sessionId, completedAt, clearsMemory, artefact, code } = version;
  // Read before the push below, which can drop the oldest version from the file.
  const history = readBlockHistory(root, canvasId, block.id);
  keepAnswerAsVersion(root, canvasId, block);
  writeBlockOutput(root, canvasId, { blockId: block.id, text, sessionId, completedAt, clearsMemory });
  // The oldest of a full history has just been pushed out, and gets the place that the restored one leaves.
  const versions = [...readBlockHistory(root, canvasId, block.id), ...history];
  // Versions count as the same when their `completedAt` is equal, and each keeps its first place,
  // so the order stays newest first. With 20 past answers, restoring the fifth oldest gives 21
  // distinct ones including the replaced answer; without the restored one 20 are left, which just
  // fits.
  const byTime = new Map(versions.map((other) => [other.completedAt, other]));
  byTime.delete(completedAt);
  writeBlockHistory(root, canvasId, block.id, [...byTime.values()]);
  return compact({ artefact: keepHeight(artefact, block.artefact), code });
}

export function deleteBlockOutput(root: string, canvasId: string, blockId: string): void {
  // Both files go together, or the id would still be listed as answered.
  for (const fileOf of [outputFile, historyFile]) filesOf(root, canvasId).remove(fileOf(root, canvasId, blockId));
}

/** Also of blocks that are no longer on the canvas. */
export function listAnsweredBlockIds(root: string, canvasId: string): string[] {
  const names = filesBelow(getCanvasPath(root, canvasId, 'blocks'));
  const files = names.filter((name) => name.endsWith('.json'));
  // "b1.json" and "b1.history.json" both give "b1", hence the set. A block with only a history is
  // listed too.
  return [...new Set(files.map((name) => name.replace(/(\.history)?\.json$/, '')))].filter(isStorableId);
}

export function pruneBlockOutputs(root: string, canvasId: string, liveBlockIds: readonly string[]): void {
  // A block that was left out for a typing error gets its answer back when it is mended.
  const unrepaired = JSON.stringify(tryReadJsonFileSync(getCanvasPath(root, canvasId, UNREPAIRED_FILE)) ?? null);
  for (const id of listAnsweredBlockIds(root, canvasId)) {
    // The quotes make it match a whole string: "b1" is not found in "b12". Any such string in the
    // unrepaired file keeps the answer, even one that is not a block's id, which errs on the side
    // of keeping.
    if (!liveBlockIds.includes(id) && !unrepaired.includes(`"${id}"`)) deleteBlockOutput(root, canvasId, id);
  }
}
