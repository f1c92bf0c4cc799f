/*
 * Reads a project's memory file and shortens it to a token cap; a missing, blank or unreadable
 * file all give null.
 */
import { existsSync, readFileSync } from 'node:fs';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import { debug } from '../utils/debug.ts';
import { estimateTokensDensityAware } from '../utils/content/token-estimate.ts';
import { getProjectMemoryPath } from './paths.ts';

const DEFAULT_TOKEN_CAP = 5000;

/** What the agent noted down for later sessions, cut to the cap; null when there is nothing. */
export function loadProjectMemory(root: string, slug: string, tokenCap: number = DEFAULT_TOKEN_CAP): string | null {
  const path = getProjectMemoryPath(root, slug);
  if (!existsSync(path)) return null;
  try {
    const text = readFileSync(fileForModel(path), 'utf8');
    return text.trim() ? cutToTokens(text, tokenCap) : null;
  } catch (error) {
    debug('[loadProjectMemory] Failed to read MEMORY.md:', slug, error);
    return null;
  }
}

function cutToTokens(text: string, cap: number): string {
  const estimate = estimateTokensDensityAware(text);
  if (estimate <= cap) return text;
  const marker = `\n\n…[MEMORY.md truncated at ${cap}-token cap — keep it shorter]`;
  // The marker counts towards the cap; a cap smaller than the marker leaves the marker alone.
  const budget = Math.max(0, cap - estimateTokensDensityAware(marker));
  // Takes tokens as evenly spread: with 40,000 characters estimated at 10,000 tokens and a budget
  // of 4,980, the first 19,920 characters stay.
  return text.slice(0, Math.floor((budget * text.length) / estimate)).trimEnd() + marker;
}
