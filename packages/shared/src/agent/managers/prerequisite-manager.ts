/*
 * Holds back tool calls until the model has read the files that belong to them. A check looks
 * first at the pending skill files, which hold up every tool but Read, and then at the rules that
 * tie certain tools to a guide. Reads have to be reported through the two track methods, since a
 * check only consults what they recorded. Refusals are counted per file or set of files, and only
 * strict rules hold out beyond the limit.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getBrowserToolEnabled } from '../../config/settings.ts';
import { expandHome } from '../../permissions/gate/mode-paths.ts';
import { expandPath, normalizePathForComparison } from '../../utils/paths.ts';
import { BUILT_IN_MCP_SERVERS } from '../../sources/built-in-servers.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import { parseReadCommand } from '../backend/read-command.ts';

interface PrerequisiteVerdict {
  allowed: boolean;
  blockReason?: string;
}

interface Rule {
  /** The file that a tool needs read first; undefined where the rule doesn't apply. */
  requiredFile(toolName: string, workspaceRootPath: string): string | undefined;
  reason: (filePath: string) => string;
  /** Refuses until the file is read, however often. */
  isStrict: boolean;
}

/** After that many refusals a call is let through, so that a model that can't comply isn't stuck. */
const MAX_REJECTIONS = 1;

const guidePath = (root: string, slug: string) => join(getWorkspaceSourcesPath(root), slug, 'guide.md');
const browserGuidePath = () => join(homedir(), '.velto', 'docs', 'browser-tools.md');

const sourceGuideReason = (path: string) =>
  `You must read the source guide before using this tool. Please read the file at ${path} first, then retry.`;

const BROWSER_TOOLS: ReadonlySet<string> = new Set(['browser_tool', 'mcp__session__browser_tool']);

const RULES: readonly Rule[] = [
  {
    // The name mcp__a__list gives the slug a and so the guide of source a. A name with fewer than
    // three pieces, or one of a built-in server, has no guide to read.
    requiredFile(toolName, root) {
      const pieces = toolName.split('__');
      const slug = pieces[0] === 'mcp' && pieces.length >= 3 ? pieces[1] : undefined;
      return slug && !BUILT_IN_MCP_SERVERS.has(slug) ? guidePath(root, slug) : undefined;
    },
    reason: sourceGuideReason,
    isStrict: false,
  },
  {
    // Cuts off the four characters of "api_", so api_a leads to the guide of source a.
    requiredFile: (toolName, root) => (toolName.startsWith('api_') ? guidePath(root, toolName.slice(4)) : undefined),
    reason: sourceGuideReason,
    isStrict: false,
  },
  {
    // The setting is asked for at each check; while browser tools are disabled, this rule demands
    // nothing.
    requiredFile: (toolName) =>
      BROWSER_TOOLS.has(toolName) && getBrowserToolEnabled() ? browserGuidePath() : undefined,
    reason: (path) =>
      `You must read the browser tools guide before using browser automation. Please read the file at ${path} first, then retry.`,
    isStrict: true,
  },
];

/** On Windows a model names the same file as "C:\\a", "c:/a" and "/c/a". */
const identify = (path: string) => normalizePathForComparison(expandPath(expandHome(path)));

/** Refuses tools until the model has read the guide or skill that goes with them. */
export class PrerequisiteManager {
  readonly #workspaceRootPath: string;
  readonly #onDebug: ((message: string) => void) | undefined;
  /**
   * Holds paths in the form that identify returns, so every lookup has to convert its path the
   * same way.
   */
  #readFiles = new Set<string>();
  /**
   * Keyed by guide path or by the list of pending skills, not by tool: two tools of the same
   * source share one count.
   */
  #rejections = new Map<string, number>();
  /**
   * Kept as expanded paths, not in the form for comparison, because they are shown to the model
   * and searched for literally in Bash commands.
   */
  #pendingSkills = new Set<string>();

  constructor(workspaceRootPath: string, onDebug?: (message: string) => void) {
    this.#workspaceRootPath = workspaceRootPath;
    this.#onDebug = onDebug;
  }

  registerSkillPrerequisites(paths: string[]) {
    for (const path of paths.map((path) => expandPath(path))) {
      this.#pendingSkills.add(path);
      this.#debug(`registered skill prerequisite ${path}`);
    }
  }

  checkPrerequisites(toolName: string): PrerequisiteVerdict {
    // Each step returns undefined when it has no objection. While the skills refuse a call, the
    // guides aren't looked at and their counts don't grow.
    return this.#checkSkills(toolName) ?? this.#checkGuides(toolName) ?? { allowed: true };
  }

  trackReadTool(input: Record<string, unknown>) {
    const path = input.file_path ?? input.path;
    if (typeof path !== 'string' || !path) return;
    const read = identify(path);
    this.#readFiles.add(read);
    // Compares identified forms, so a skill is cleared however the model spelled its path.
    // Deleting from a Set while looping over it is well defined in JavaScript.
    for (const skill of this.#pendingSkills) {
      if (identify(skill) !== read) continue;
      this.#pendingSkills.delete(skill);
      this.#debug(`cleared skill prerequisite ${skill}`);
    }
    this.#debug(`tracked read of ${read}`);
  }

  /** True when the command names a skill file that waits to be read. */
  trackBashSkillRead(input: Record<string, unknown>): boolean {
    const { command } = input;
    if (typeof command !== 'string') return false;
    const waiting = this.#pendingSkills.size;
    // Finds only paths written exactly as registered; other spellings are left to the parsed read
    // command further down.
    const named = [...this.#pendingSkills].filter((path) => command.includes(path));
    for (const path of named) {
      this.#pendingSkills.delete(path);
      this.#readFiles.add(identify(path));
      this.#debug(`cleared skill prerequisite via Bash: ${path}`);
    }
    // Some models read everything with "cat", and would be sent back to the same guide again and again.
    this.trackReadTool({ file_path: parseReadCommand(command)?.filePath });
    // Compares sizes, so a skill cleared by trackReadTool counts as well. Reading a guide is
    // recorded but gives false.
    return this.#pendingSkills.size < waiting;
  }

  /** After a compaction the model has lost what it read. */
  resetReadState() {
    this.#debug(
      `reset read state (cleared ${this.#readFiles.size} reads, ${this.#pendingSkills.size} skill prerequisites)`,
    );
    this.#readFiles.clear();
    // A count left over from before would let the next call through without a refusal, though the
    // guide is no longer known to the model.
    this.#rejections.clear();
    this.#pendingSkills.clear();
  }

  hasRead(path: string) {
    return this.#readFiles.has(identify(path));
  }

  #checkSkills(toolName: string): PrerequisiteVerdict | undefined {
    // Read stays open because it is the way out of the block. Bash isn't exempt, so for a "cat" to
    // pass at the first try, trackBashSkillRead has to run before this check.
    if (this.#pendingSkills.size === 0 || toolName === 'Read') return undefined;
    const paths = [...this.#pendingSkills].join(', ');
    // The key lists all pending paths, so reading one of two skills, or registering another,
    // starts a new count.
    const count = this.#reject(`skill:${paths}`);
    if (count > MAX_REJECTIONS) {
      this.#onDebug?.(`Skill prerequisite: allowing ${toolName} after ${count} rejections (max reached)`);
      // Giving way drops the whole requirement, not just for this call; otherwise the next tool
      // would run into it again.
      this.#pendingSkills.clear();
      return undefined;
    }
    this.#onDebug?.(`Skill prerequisite blocked (${count}/${MAX_REJECTIONS}): ${toolName} — pending: ${paths}`);
    const blockReason = `You must read the skill instruction files before proceeding. Use Read or \`cat\` via Bash to read: ${paths}`;
    return { allowed: false, blockReason };
  }

  #checkGuides(toolName: string): PrerequisiteVerdict | undefined {
    for (const rule of RULES) {
      const path = rule.requiredFile(toolName, this.#workspaceRootPath);
      // A guide that doesn't exist can't be read, so it blocks nothing. The disk is asked last,
      // only for guides not yet read.
      if (!path || this.#readFiles.has(identify(path)) || !existsSync(path)) continue;
      const count = this.#reject(path);
      // With a limit of 1, the first call counts 1 and is refused, the second counts 2 and passes.
      // The count stays, so later calls pass too until resetReadState.
      if (!rule.isStrict && count > MAX_REJECTIONS) {
        this.#debug(`allowing ${toolName} after ${count} rejections (max reached)`);
        continue;
      }
      const kind = rule.isStrict ? 'strict' : `${count}/${MAX_REJECTIONS}`;
      this.#onDebug?.(`Prerequisite blocked (${kind}): ${toolName} requires ${path}`);
      return { allowed: false, blockReason: rule.reason(path) };
    }
    return undefined;
  }

  #reject(key: string): number {
    const count = (this.#rejections.get(key) ?? 0) + 1;
    this.#rejections.set(key, count);
    return count;
  }

  #debug(message: string) {
    this.#onDebug?.(`Prerequisite: ${message}`);
  }
}
