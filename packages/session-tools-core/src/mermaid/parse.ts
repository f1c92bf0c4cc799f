import { runThread } from '../runtime/run-thread.ts';
import type { Verdict } from './parse-worker.ts';

const linesOf = (text: string) => text.split(/\r?\n/);
const isFence = (line: string) => line.trim() === '---';

export function stripMermaidFrontmatter(code: string): string {
  const [first = '', ...rest] = linesOf(code.trimStart());
  const end = rest.findIndex(isFence);
  if (!isFence(first) || end < 0) return code;
  const body = rest.slice(end + 1);
  return body.join('\n').trimStart();
}

/** From the diagram's first line on: without front matter, and without the comments and directives at the top. */
export function normalizeMermaidSource(code: string): string {
  const lines = linesOf(stripMermaidFrontmatter(code));
  const start = lines.findIndex((line) => line.trim() !== '' && !line.trim().startsWith('%%'));
  return start < 0 ? '' : lines.slice(start).join('\n').trimStart();
}

const TIME_LIMIT_MS = 60_000;

/**
 * In a thread of its own: Mermaid takes half a second to load, and the global window that it needs would mislead other
 * libraries. Rejects when the check itself fails.
 */
export const parseMermaid = (source: string): Promise<Verdict> =>
  runThread(new URL('./parse-worker.ts', import.meta.url), source, AbortSignal.timeout(TIME_LIMIT_MS));
