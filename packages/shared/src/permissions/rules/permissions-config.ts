/*
 * Loads the permissions files of the application, a workspace and its active sources, and merges
 * them into the rule set of a session. The cache has two levels: parsed files by path, and merged
 * sets by workspace and sources. A merged set is built from the first level, so a new combination
 * of sources reads only the files that are not there yet. Whoever changes a file has to call the
 * matching `invalidate` method, which clears both levels, since a cached entry is not compared
 * with the disk again.
 */
import { join } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { readFollowedFile } from '../../utils/disk/watched-files.ts';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { getVeltoAgentReadOnlyBashPatterns } from './agent-cli-domains.ts';
import { type MergedPermissionsConfig, mergePermissions, type PermissionsLayer } from './permissions-merge.ts';
import { type ParsedPermissionsConfig, parsePermissionsJson } from './permissions-parse.ts';
import { readShippedRules } from './permissions-defaults.ts';
import { everyPlaceOf, placesOf } from '../../workspaces/places.ts';
import { getAppPermissionsDir, getSourcePermissionsPath, getWorkspacePermissionsPath } from './permissions-paths.ts';
import type { PermissionsConfigFile } from './permissions-schema.ts';
import { isSoundFile, rulesInstead } from './permissions-slips.ts';

export type { MergedPermissionsConfig } from './permissions-merge.ts';
export { getAppPermissionsDir } from './permissions-paths.ts';

/** What a session may do depends on its workspace and on the sources that are active in it. */
export interface PermissionsContext {
  workspaceRootPath: string;
  /**
   * Order does not matter and the list may be absent: the cache sorts it and takes a missing one
   * as empty.
   */
  activeSourceSlugs?: string[];
}

/**
 * Null means that there is no file. A file with a slip is not null, as it still yields rules.
 */
type LoadedFile = ParsedPermissionsConfig | null;

const defaultPath = () => join(getAppPermissionsDir(), 'default.json');

/**
 * The only loader that hands over a substitute: with a slip in this file, its allowances come from
 * the shipped rules. The loaders for workspaces and sources pass none.
 */
export const loadDefaultPermissions = (): LoadedFile => loadFile(defaultPath(), readShippedRules);

export const loadWorkspacePermissionsConfig = (workspaceRootPath: string): LoadedFile =>
  loadFile(getWorkspacePermissionsPath(workspaceRootPath));

export const loadSourcePermissionsConfig = (workspaceRootPath: string, sourceSlug: string): LoadedFile =>
  loadFile(getSourcePermissionsPath(workspaceRootPath, sourceSlug));

/** What only reads of the application's own command line. */
const OWN_COMMANDS = parsePermissionsJson(JSON.stringify({ allowedBashPatterns: getVeltoAgentReadOnlyBashPatterns() }));

/**
 * Every tool call asks for the rules, so a file is read once until it changes; a missing one is not looked for again.
 */
class PermissionsConfigCache {
  readonly #files = new Map<string, LoadedFile>();
  /**
   * The context is kept beside the result so that `#forget` can match workspace and source
   * exactly, without taking the joined key apart.
   */
  readonly #merged = new Map<string, { context: PermissionsContext; config: MergedPermissionsConfig }>();

  /** Shared by all who ask; only read it. */
  getMergedConfig(context: PermissionsContext): MergedPermissionsConfig {
    // Sorted into a new array, so the caller's stays as it was. For workspace `/w`, the slugs `b,
    // a` and `a, b` both give the key `/w::a,b` and share one result.
    const slugs = (context.activeSourceSlugs ?? []).toSorted((a, b) => (a < b ? -1 : 1));
    const key = `${context.workspaceRootPath}::${slugs.join(',')}`;
    const cached = this.#merged.get(key);
    if (cached) return cached.config;
    const config = this.#build(context.workspaceRootPath, slugs);
    // Stores the sorted slugs instead of the caller's list, which may be undefined:
    // `invalidateSource` reads them with `!` and relies on this.
    this.#merged.set(key, { context: { ...context, activeSourceSlugs: slugs }, config });
    return config;
  }

  getDefaultConfig(): LoadedFile {
    return this.#load(defaultPath(), loadDefaultPermissions);
  }

  getWorkspaceConfig(workspaceRootPath: string): LoadedFile {
    return this.#load(getWorkspacePermissionsPath(workspaceRootPath), () =>
      loadWorkspacePermissionsConfig(workspaceRootPath),
    );
  }

  getSourceConfig(workspaceRootPath: string, sourceSlug: string): LoadedFile {
    return this.#load(getSourcePermissionsPath(workspaceRootPath, sourceSlug), () =>
      loadSourcePermissionsConfig(workspaceRootPath, sourceSlug),
    );
  }

  invalidateDefaults(): void {
    debug('[Permissions] Invalidating app-level default permissions');
    this.#files.delete(defaultPath());
    // The default file is a layer of every merged set, so none of them can stay.
    this.#merged.clear();
  }

  invalidateWorkspace(workspaceRootPath: string): void {
    debug(`[Permissions] Invalidating workspace config: ${workspaceRootPath}`);
    // `#build` may have loaded this file from more than one place. Dropping the main path alone
    // would bring old rules into the next merge.
    for (const path of everyPlaceOf(workspaceRootPath, 'permissions.json')) this.#files.delete(path);
    this.#forget((context) => context.workspaceRootPath === workspaceRootPath);
  }

  invalidateSource(workspaceRootPath: string, sourceSlug: string): void {
    debug(`[Permissions] Invalidating source config: ${workspaceRootPath}/${sourceSlug}`);
    this.#files.delete(getSourcePermissionsPath(workspaceRootPath, sourceSlug));
    // Sets of the same workspace without this source do not contain its file and stay cached.
    this.#forget(
      (context) => context.workspaceRootPath === workspaceRootPath && context.activeSourceSlugs!.includes(sourceSlug),
    );
  }

  /** Finds slips before an agent needs the rules, and remembers what holds, in case that a file gets one. */
  readAhead(workspaceRootPath: string, sourceSlugs: readonly string[]): void {
    // The results go unused. What counts is that `loadFile` checks each file and that its rules
    // stay in `#files`.
    this.getDefaultConfig();
    this.getWorkspaceConfig(workspaceRootPath);
    for (const slug of sourceSlugs) this.getSourceConfig(workspaceRootPath, slug);
  }

  clear(): void {
    this.#files.clear();
    this.#merged.clear();
  }

  #load(path: string, load: () => LoadedFile): LoadedFile {
    // Asks with `has` because null is a valid entry: testing the value would load a missing file
    // again on each call.
    if (!this.#files.has(path)) this.#files.set(path, load());
    return this.#files.get(path)!;
  }

  #forget(matches: (context: PermissionsContext) => boolean): void {
    // A Map allows the current entry to be deleted while it is iterated, so no copy of the keys is
    // needed.
    for (const [key, { context }] of this.#merged) if (matches(context)) this.#merged.delete(key);
  }

  #build(workspaceRootPath: string, slugs: readonly string[]): MergedPermissionsConfig {
    // The first place is left to `getWorkspaceConfig` below. The others become layers of their
    // own, so their rules are added to those of the first and do not replace them.
    const [, ...others] = placesOf(workspaceRootPath, 'permissions.json');
    // The lists are joined in this order, which sets the sequence of patterns and hints but not
    // which rule wins. Only the layers of sources carry a slug; the merge uses it to confine their
    // allowed tools and to mark their endpoints.
    const layers: { config: LoadedFile; sourceSlug?: string }[] = [
      { config: OWN_COMMANDS },
      { config: this.getDefaultConfig() },
      { config: this.getWorkspaceConfig(workspaceRootPath) },
      ...others.map((path) => ({ config: this.#load(path, () => loadFile(path)) })),
      ...slugs.map((sourceSlug) => ({ config: this.getSourceConfig(workspaceRootPath, sourceSlug), sourceSlug })),
    ];
    return {
      ...mergePermissions(layers.filter((layer): layer is PermissionsLayer => layer.config !== null)),
      permissionPaths: {
        workspacePath: getWorkspacePermissionsPath(workspaceRootPath),
        appDefaultPath: defaultPath(),
        docsPath: join(CONFIG_DIR, 'docs', 'permissions.md'),
      },
    };
  }
}

export const permissionsConfigCache = new PermissionsConfigCache();

/** Of a file with a slip its denials hold, and of what is allowed in its place, what `readOthers` gives. */
function loadFile(path: string, readOthers?: () => PermissionsConfigFile): LoadedFile {
  let text: string | undefined;
  try {
    text = readFollowedFile(path);
    if (text === undefined) return null;
  } catch (error) {
    // No return here: a file that can't be read must not pass for a missing one. `text` stays
    // undefined and the check below decides.
    debug(`[Permissions] Error loading ${path}:`, error);
  }
  const isSound = isSoundFile(path, text);
  debug(`[Permissions] ${isSound ? 'Loaded' : 'Found a slip in'} ${path}`);
  // The substitute is turned into text again, so both ways end in the same parser and have all
  // lists filled. `readOthers` is called only for a file with a slip.
  return parsePermissionsJson(isSound ? text! : JSON.stringify(rulesInstead(path, text, readOthers?.())));
}
