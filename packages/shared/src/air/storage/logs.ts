/*
 * Keeps two files for a canvas: `runs.jsonl`, to which a line is added for a run, and
 * `assistant.json`, which is rewritten whole with the current session and the earlier ones. What
 * comes back from either is checked for its shape before it is returned, since both can hold
 * something unexpected.
 */
import { z } from 'zod';
import { debug } from '../../utils/debug.ts';
import { tryReadJsonFileSync } from '../../utils/disk/files.ts';
import { isRecord } from '../../utils/is-record.ts';
import { appendJsonLineSync, readJsonLinesSync } from '../../utils/disk/json-lines.ts';
import type { AirRunRecord } from '../types.ts';
import { getCanvasPath, writeJson } from './paths.ts';

/**
 * With `catch`, a value of the wrong type reads as absent, so one bad optional field doesn't cost
 * the whole run.
 */
const text = z.string().optional().catch(undefined);
const number = z.number().optional().catch(undefined);

/** People edit this file, too; a line that doesn't say which block ran when, and how it ended, is no run. */
const Run = z.looseObject({
  blockId: z.string(),
  startedAt: z.number(),
  outcome: z.enum(['done', 'error', 'cancelled']),
  ms: z.number().catch(0),
  prompt: z.string().catch(''),
  error: text,
  costUsd: number,
  toolCostUsd: number,
});

/** A run that has its answer must not fail for its line in the log. */
export function appendRun(root: string, canvasId: string, record: AirRunRecord): void {
  try {
    appendJsonLineSync(getCanvasPath(root, canvasId, 'runs.jsonl'), record);
  } catch (error) {
    debug('[air] The run log was not written:', error);
  }
}

/** The newest first. */
export function readRunLog(root: string, canvasId: string): AirRunRecord[] {
  const lines = readJsonLinesSync(getCanvasPath(root, canvasId, 'runs.jsonl')).toReversed();
  // A line that fails the schema has no `data`, and the empty array makes `flatMap` drop it.
  return lines.flatMap((line) => Run.safeParse(line).data ?? []);
}

export function readAssistantRecord(root: string, canvasId: string): { sessionId?: string; past: string[] } {
  const stored = tryReadJsonFileSync(getCanvasPath(root, canvasId, 'assistant.json'));
  const { sessionId, past } = isRecord(stored) ? stored : {};
  return { sessionId: typeof sessionId === 'string' ? sessionId : undefined, past: Array.isArray(past) ? past : [] };
}

export function switchAssistantSession(root: string, canvasId: string, sessionId: string): void {
  const before = readAssistantRecord(root, canvasId);
  // The session being left goes first, and the one being resumed leaves the list: from current "b"
  // with past ["a"], switching to "a" stores past ["b"]. The filter also drops the undefined id of
  // a canvas that had no session.
  const past = [...new Set([before.sessionId, ...before.past])].filter((id) => id && id !== sessionId);
  writeJson(root, canvasId, getCanvasPath(root, canvasId, 'assistant.json'), { sessionId, past });
}
