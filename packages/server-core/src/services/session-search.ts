import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { resolveBackendHostTooling } from '@velto/shared/agent/backend/factory';
import type { SessionSearchResult } from '@velto/shared/protocol/sessions';
import { CONSOLE_LOGGER, createScopedLogger } from '../domain/scoped-logger.ts';
import type { PlatformServices } from '../platform/types.ts';
import { contentOf, extractSnippetFast } from './search-snippet.ts';

export interface SessionSearchOptions {
  timeout?: number;
  maxMatchesPerSession?: number;
  maxSessions?: number;
  ignoreCase?: boolean;
  /** Only for the log. */
  searchId?: string;
  clientId?: string;
}

/** The one failure that callers see: without ripgrep there is no search. */
export class SearchUnavailableError extends Error {
  override readonly name = 'SearchUnavailableError';
}

let platform: PlatformServices | undefined;
let log = createScopedLogger(CONSOLE_LOGGER, 'search');
/** By client. Its new query ends its last one, whose results nobody waits for; those of others go on. */
const running = new Map<string, ChildProcess>();

export function setSearchPlatform(services: PlatformServices): void {
  platform = services;
  log = services.scopedLoggers?.search ?? createScopedLogger(services.logger, 'search');
}

export function getRipgrepPath(): string | undefined {
  if (!platform) throw new Error('setSearchPlatform() must be called before search');
  return resolveBackendHostTooling({ hostRuntime: platform }).ripgrepPath;
}

/** Encoded bytes hold every short word by chance. A message that only speaks of the encoding is found. */
const INLINE_DATA = /base64,\S/i;
/** A plan is an answer, too, and in Explore often the only one. */
const TYPE_MARKER = '"type":"(user|assistant|plan)"';
/** What people read of a message: its text, and the names of its files. Every line has the names of its fields. */
const READ = String.raw`"(content|name)":"([^"\\]|\\.)*`;
/** Lines of one session that count. */
const MOST_LINES = 10;
/** Those before an answer, which nobody looks for, are left out later. */
const MOST_CANDIDATES = 10 * MOST_LINES;

function buildArguments(query: string, folder: string, ignoreCase: boolean): string[] {
  // As it stands in the file, where quotes and backslashes are escaped.
  const stored = JSON.stringify(query).slice(1, -1);
  const literal = READ + stored.replace(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`);
  const pattern = `${TYPE_MARKER}.*${literal}|${literal}.*${TYPE_MARKER}`;
  const limits = ['--json', '--max-count', String(MOST_CANDIDATES), '-g', '**/session.jsonl'];
  // A home folder is often a repository that ignores everything, and some people set options for every search.
  return ['--no-config', '--no-ignore', ...limits, ...(ignoreCase ? ['-i'] : []), '-e', pattern, folder];
}

interface MatchRecord {
  type: string;
  data: {
    path: { text?: string };
    lines: { text?: string };
    line_number: number;
    submatches: { match: { text?: string } }[];
  };
}

/** What ripgrep has found so far, by session. */
class SearchResults {
  readonly #found = new Map<string, SessionSearchResult>();
  readonly #query: string;
  readonly #limits: { maxSessions: number; maxMatchesPerSession: number };

  constructor(query: string, limits: { maxSessions: number; maxMatchesPerSession: number }) {
    this.#query = query;
    this.#limits = limits;
  }

  add(output: string): void {
    if (!output.includes('"type":"match"') || output.includes(String.raw`\"isIntermediate\":true`)) return;
    const { data } = JSON.parse(output) as MatchRecord;
    const segments = (data.path.text ?? '').split(/[\\/]/);
    const sessionId = segments[segments.indexOf('session.jsonl') - 1];
    const line = data.lines.text ?? '';
    const isHeader = data.line_number === 1;
    if (sessionId && !isHeader && !INLINE_DATA.test(contentOf(line) ?? '')) this.#count(sessionId, line, data);
  }

  #count(sessionId: string, line: string, { submatches, line_number: lineNumber }: MatchRecord['data']): void {
    const result = this.#found.get(sessionId) ?? { sessionId, matchCount: 0, matches: [] };
    this.#found.set(sessionId, result);
    if (result.matchCount >= MOST_LINES) return;
    result.matchCount += submatches.length || 1;
    const { maxSessions, maxMatchesPerSession } = this.#limits;
    if (this.#found.size > maxSessions || result.matches.length >= maxMatchesPerSession) return;
    const matchText = submatches[0]?.match.text ?? this.#query;
    result.matches.push({ sessionId, lineNumber, matchText, snippet: extractSnippetFast(line, this.#query) });
  }

  sort(): SessionSearchResult[] {
    return [...this.#found.values()].toSorted((a, b) => b.matchCount - a.matchCount);
  }
}

/** Looks for the text in the stored conversations of one workspace, best session first. */
export async function searchSessions(
  query: string,
  sessionsDir: string,
  options: SessionSearchOptions = {},
): Promise<SessionSearchResult[]> {
  const { timeout = 5_000, maxMatchesPerSession = 3, maxSessions = 50, ignoreCase = true } = options;
  const { clientId = '', searchId = Date.now().toString(36) } = options;
  if (!query.trim()) return [];
  const ripgrep = getRipgrepPath();
  if (!ripgrep || !existsSync(ripgrep)) {
    log.error('ripgrep binary not found:', ripgrep);
    throw new SearchUnavailableError(`ripgrep binary not found: ${ripgrep}`);
  }
  if (!existsSync(sessionsDir)) {
    log.warn('Sessions directory not found:', sessionsDir);
    return [];
  }
  const startedAt = Date.now();
  const results = new SearchResults(query, { maxSessions, maxMatchesPerSession });
  const isComplete = await runRipgrep(
    ripgrep,
    buildArguments(query, sessionsDir, ignoreCase),
    { timeout, clientId },
    results,
  );
  const sorted = isComplete ? results.sort() : [];
  log.info('ripgrep:complete', { searchId, durationMs: Date.now() - startedAt, totalSessions: sorted.length });
  return sorted;
}

/** False when ripgrep could not be started. One that is stopped early leaves what it had found. */
async function runRipgrep(
  path: string,
  args: string[],
  { timeout, clientId }: { timeout: number; clientId: string },
  results: SearchResults,
): Promise<boolean> {
  running.get(clientId)?.kill();
  const child = spawn(path, args, { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  running.set(clientId, child);
  const timer = setTimeout(() => {
    log.warn(`Search timed out after ${timeout}ms`);
    child.kill();
  }, timeout);
  child.stderr.on('data', (text: Buffer) => log.warn('ripgrep stderr:', text.toString()));
  createInterface({ input: child.stdout }).on('line', (line) => {
    try {
      results.add(line);
    } catch (error) {
      log.debug('Failed to parse ripgrep output:', error);
    }
  });
  try {
    return await new Promise((resolve) => {
      child.on('close', () => resolve(true));
      child.on('error', (error) => {
        log.error('ripgrep error:', error);
        resolve(false);
      });
    });
  } finally {
    clearTimeout(timer);
    if (running.get(clientId) === child) running.delete(clientId);
  }
}
