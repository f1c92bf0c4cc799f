import { isSameJson, isSameList } from '../../utils/same.ts';
import type { DraftAttachmentRef } from '../types.ts';

export const pathsOf = (refs: readonly DraftAttachmentRef[] = []): string[] => refs.map(({ path }) => path);

/** Older windows know pasted files by a made-up name only, and each counts its own. */
function withFreeName(ref: DraftAttachmentRef, taken: readonly string[]): DraftAttachmentRef {
  const rename = (count: number) => ref.name.replace(/(\.\w+)?$/, ` (${count})$1`);
  let count = 2;
  while (taken.includes(rename(count))) count++;
  return { ...ref, path: rename(count), name: rename(count) };
}

/** Brings together what two sides attached and took off. `base` has the paths of what ours started from. */
export function mergeAttachments(
  base: readonly string[],
  theirs: readonly DraftAttachmentRef[],
  ours: readonly DraftAttachmentRef[],
): readonly DraftAttachmentRef[] {
  if (isSameList(pathsOf(theirs), base)) return ours;
  const remaining = new Set(pathsOf(ours));
  const merged = theirs.filter(({ path }) => remaining.has(path) || !base.includes(path));
  for (const ref of ours) {
    if (base.includes(ref.path)) continue;
    const other = theirs.find(({ path }) => path === ref.path);
    if (!other) merged.push(ref);
    else if (ref.content && !isSameJson(other.content, ref.content)) merged.push(withFreeName(ref, pathsOf(merged)));
  }
  return merged;
}
