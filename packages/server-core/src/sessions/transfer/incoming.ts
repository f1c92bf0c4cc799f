/*
 * Checks a session that arrives from elsewhere, as a whole bundle or as a payload with a summary,
 * and gives back typed data. Both readers throw when the essentials are missing, while most other
 * bad fields turn into undefined or a default. Object schemas drop the keys they do not list,
 * except in the token usage.
 */
import { normalizeThinkingLevel } from '@velto/shared/config/models/thinking';
import { DEFAULT_TOKEN_USAGE } from '@velto/core/index';
import {
  MAX_BUNDLE_SIZE_BYTES,
  validateBundle,
  validateBundleFile,
  type SessionBundle,
} from '@velto/shared/sessions/bundles/bundle';
import { fieldsWith } from '@velto/shared/sessions/types';
import { isBackendId } from '@velto/shared/sessions/turn-anchors';
import { isRecord } from '@velto/shared/utils/is-record';
import { z } from 'zod';
import { schemasOf } from '../records/field-schemas.ts';

/** A field of the wrong kind is left out: the conversation is worth more than it. */
const optional = <T extends z.ZodType>(type: T) => type.optional().catch(undefined);
const text = optional(z.string());
/**
 * One entry that is not a string drops the whole list.
 */
const texts = optional(z.array(z.string()));
const backendId = z.string().refine(isBackendId);

/** What was allowed on another machine is not allowed on this one. */
const mode = optional(z.enum(['safe', 'ask', 'allow-all']).transform((given) => (given === 'safe' ? 'safe' : 'ask')));

/**
 * A count that is missing or no number becomes 0, so the other counts survive.
 */
const count = z.number().catch(0);
const tokenUsage = z
  .looseObject({ inputTokens: count, outputTokens: count, totalTokens: count, contextTokens: count, costUsd: count })
  .catch(() => ({ ...DEFAULT_TOKEN_USAGE }));

/** All that a session keeps on its way; its share, project, folder and the like stay behind. */
const carriedHeader = z.object({
  ...schemasOf(fieldsWith('travels'), optional),
  sdkSessionId: optional(backendId),
  createdAt: z.number(),
  permissionMode: mode,
  previousPermissionMode: mode,
  thinkingLevel: text.transform((level) => normalizeThinkingLevel(level) ?? undefined),
  tokenUsage,
});

/**
 * A bad sdkSessionId drops all of the branch info, a bad sdkTurnId only itself.
 */
const branchInfo = optional(z.object({ sdkSessionId: backendId, sdkTurnId: optional(backendId), sdkCwd: text }));

const transferPayload = z.object({
  name: text,
  sessionStatus: text,
  labels: texts,
  permissionMode: mode,
  summary: z.string().trim().min(1),
});

export type CarriedHeader = z.infer<typeof carriedHeader>;

const isMessage = (value: unknown) =>
  isRecord(value) && [value.id, value.type, value.content].every((field) => typeof field === 'string');

/** Checks all of a bundle before any of it is written. */
export function readBundle(value: unknown): { bundle: SessionBundle; header: CarriedHeader } {
  // validateBundle has to come first, because the later checks reach into session.messages and
  // files.
  if (!validateBundle(value) || !value.session.messages.every(isMessage) || !value.files.every(isRecord)) {
    throw new Error('Invalid session bundle');
  }
  // Sums the declared sizes; a total equal to the limit still passes.
  let bytes = 0;
  for (const file of value.files) {
    const problem = validateBundleFile(file);
    if (problem) throw new Error(`Invalid bundle file: ${problem}`);
    bytes += file.size;
    if (bytes > MAX_BUNDLE_SIZE_BYTES) throw new Error('Invalid session bundle: its files are too large');
  }
  // Only branchInfo is replaced: the header inside the bundle stays as it arrived, and the parsed
  // one is returned beside it. A createdAt that is no number throws there, as it has no fallback.
  const bundle = { ...value, branchInfo: branchInfo.parse(value.branchInfo) };
  return { bundle, header: carriedHeader.parse(value.session.header) };
}

export function readTransferPayload(value: unknown): z.infer<typeof transferPayload> {
  // Fails for a value that is no object, or for a summary that is blank once trimmed.
  const { data } = transferPayload.safeParse(value);
  if (!data) throw new Error('Invalid remote session transfer payload');
  return data;
}
