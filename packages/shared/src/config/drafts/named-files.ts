import type { DraftAttachmentRef } from '../types.ts';
import { isDraftAttachmentRef } from './checks.ts';

// Pasted files can have 20 MB each. What one side has, or gets later, the other only names.

/** Only named here, while its content is on its way to the server, or stays there until a composer shows it. */
export const isAwaited = (ref: DraftAttachmentRef): boolean => !isDraftAttachmentRef(ref);

export const nameOnly = ({ path, name }: DraftAttachmentRef): DraftAttachmentRef => ({ path, name });

/** Older drafts may hold several pasted files under one name, which alone would mean the first. */
export const isEnoughNamed = (ref: DraftAttachmentRef, all: readonly DraftAttachmentRef[]): boolean =>
  !all.some((other) => other !== ref && other.path === ref.path);

export const isSameFile = (a: DraftAttachmentRef, b: DraftAttachmentRef): boolean =>
  a.path === b.path && a.name === b.name;
