/*
 * Tracks which sources exist, should run, do run and have been told to the model. From these it
 * builds the source block for a turn and recognizes tool errors caused by a source that is known
 * but not active. The caller supplies the lists through setAllSources and updateActiveState; both
 * replace the earlier ones.
 */
import { formatSourceState } from '../conversation/source-state-block.ts';
import type { SourcePool } from '../backend/types.ts';
import type { AgentSource } from './source-record.ts';

interface SourceManagerConfig {
  onDebug?: (message: string) => void;
  /** Knows which of the active sources have answered. */
  pool?: Pick<SourcePool, 'getConnectedSlugs' | 'getConnectingSlugs' | 'mayToolWrite'>;
}

const QUOTED_TOOL = /Tool\s+['"`]([^'"`]+)['"`]\s+not found/i;
/**
 * The name ends at white space or "<", so a closing tag right behind it isn't taken along.
 */
const UNAVAILABLE_TOOL = /No (?:such )?tool available:\s*([^\s<]+)/i;

/** The tool that an error text says doesn't exist. */
export const namedMissingTool = (text: string) => UNAVAILABLE_TOOL.exec(text)?.[1];
export const quotedMissingTool = (text: string) => QUOTED_TOOL.exec(text)?.[1];

export function sourceSlugOfTool(toolName: string | undefined): string | undefined {
  // For example, mcp__a__list gives a, while mcp__a has too few pieces and gives undefined.
  const pieces = toolName?.split('__') ?? [];
  return pieces[0] === 'mcp' && pieces.length >= 3 ? pieces[1] : undefined;
}

/** One agent's view of the workspace's sources: all, switched on, running, and already told to the model. */
export class SourceManager {
  readonly #config: SourceManagerConfig;
  #active = new Set<string>();
  #intended = new Set<string>();
  #known = new Set<string>();
  #all: AgentSource[] = [];

  constructor(config: SourceManagerConfig = {}) {
    this.#config = config;
  }

  updateActiveState(mcpServerNames: string[], apiServerNames: string[], intendedSlugs?: string[]) {
    this.#active = new Set([...mcpServerNames, ...apiServerNames]);
    // Without a list of intended slugs, what runs counts as intended, so no source is logged as
    // failed.
    this.#intended = new Set(intendedSlugs ?? this.#active);
    this.#config.onDebug?.(`Active sources: ${[...this.#active].join(', ') || 'none'}`);
    const failed = [...this.#intended].filter((slug) => !this.#active.has(slug));
    if (failed.length > 0) this.#config.onDebug?.(`Sources with failed builds: ${failed.join(', ')}`);
  }

  setAllSources(sources: AgentSource[]) {
    this.#all = sources;
  }

  getAllSources() {
    return this.#all;
  }

  mayToolWrite(toolName: string) {
    // Undefined means that nobody could say, because there is no pool or it lacks this method; it
    // isn't a no.
    return this.#config.pool?.mayToolWrite?.(toolName);
  }

  isSourceActive(slug: string) {
    return this.#active.has(slug);
  }

  isSourceIntendedActive(slug: string) {
    return this.#intended.has(slug);
  }

  getActiveSlugs() {
    // A copy, so callers can't switch sources on or off by changing the set.
    return new Set(this.#active);
  }

  getIntendedSlugs() {
    return new Set(this.#intended);
  }

  markSourceSeen(slug: string) {
    this.#known.add(slug);
  }

  markSourceUnseen(slug: string) {
    this.#known.delete(slug);
  }

  resetSeenSources() {
    this.#known.clear();
  }

  /** The block for this turn's message. Marks every source as told, so it is built once per turn. */
  formatSourceState(): string {
    const { pool } = this.#config;
    // With a pool, only sources it reports as connected count as active here; without one, the
    // names from updateActiveState do.
    const block = formatSourceState({
      active: pool ? new Set(pool.getConnectedSlugs()) : this.#active,
      connecting: new Set(pool?.getConnectingSlugs?.()),
      intended: this.#intended,
      known: this.#known,
      sources: this.#all,
    });
    // Has to come after the block is built, which needs to see which sources were still unknown.
    for (const source of this.#all) this.#known.add(source.config.slug);
    return block;
  }

  detectInactiveSourceToolError(toolName: string | undefined, errorMessage: string) {
    // A name in a "No such tool available" text beats the one passed in; a quoted name is only a
    // fallback for when none was passed.
    const name = namedMissingTool(errorMessage) ?? (toolName || quotedMissingTool(errorMessage));
    const sourceSlug = sourceSlugOfTool(name);
    if (!name || !sourceSlug || this.#active.has(sourceSlug)) return null;
    // A slug that belongs to no known source gives null, since there is nothing that could be
    // activated.
    return this.#all.some((source) => source.config.slug === sourceSlug) ? { sourceSlug, toolName: name } : null;
  }
}
