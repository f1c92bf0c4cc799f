/*
 * Takes a bundle into a workspace and reports for each kind what was imported, skipped or failed.
 * The bundle is validated as a whole first. Sources and skills then share one routine: each is
 * built in a temporary folder beside its target and renamed into place once complete, so a
 * half-written resource does not appear under its real name. Automations live in one file and are
 * merged elsewhere. The mode decides whether an existing resource is kept or replaced.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { findFreeName, getRecordsPath, isPartOf, isRecordOurs } from '../workspaces/records.ts';
import { validateSourceConfig } from '../config/validators/sources.ts';
import { getSecretsName } from '../config/workspaces.ts';
import { restoreFiles } from '../sessions/bundles/bundle-files.ts';
import { invalidateSkillsCache } from '../skills/storage.ts';
import { isBuiltinSource } from '../sources/storage.ts';
import { debug } from '../utils/debug.ts';
import { importAutomations } from './import-automations.ts';
import type {
  ResourceBundle,
  ResourceImportBucket,
  ResourceImportMode,
  ResourceImportResult,
  SkillBundleEntry,
  SourceBundleEntry,
} from './types.ts';
import { validateResourceBundle } from './validation.ts';

interface ImportResourcesDeps {
  /** Deletes every stored credential of a source; the workspace is given by the name under which it keeps them. */
  clearSourceCredentials(workspaceId: string, sourceSlug: string): Promise<void>;
}

/** Writes nothing of a bundle that is not sound; of a sound one, each resource succeeds or fails by itself. */
export async function importResources(
  root: string,
  bundle: ResourceBundle,
  mode: ResourceImportMode,
  deps: ImportResourcesDeps,
): Promise<ResourceImportResult> {
  const { valid, errors } = validateResourceBundle(bundle);
  if (!valid) {
    // Makes a new bucket for each kind, so that the three results share no lists. The id "*"
    // stands for the bundle as a whole.
    const refuse = (): ResourceImportBucket => ({
      ...emptyBucket(),
      failed: [{ id: '*', error: `Invalid bundle: ${errors.join('; ')}` }],
    });
    return { sources: refuse(), skills: refuse(), automations: refuse() };
  }
  // The kinds are imported in turn, not at once; one that the bundle lacks gives an empty bucket.
  const { sources, skills, automations } = bundle.resources;
  return {
    sources: sources ? await importSources(root, sources, mode, deps) : emptyBucket(),
    skills: skills ? await importSkills(root, skills, mode) : emptyBucket(),
    automations: automations?.length ? await importAutomations(root, automations, mode) : emptyBucket(),
  };
}

async function importSources(
  root: string,
  entries: readonly SourceBundleEntry[],
  mode: ResourceImportMode,
  deps: ImportResourcesDeps,
): Promise<ResourceImportBucket> {
  return importFolders(root, 'source', entries, mode, {
    async build(folder, { slug, config, files }) {
      if (isBuiltinSource(slug)) throw new Error('Cannot import builtin source slug');
      // Normalized and lowercased first, so that "./config.json" and "a/../CONFIG.JSON" are caught
      // too.
      if (files.some(({ relativePath }) => posix.normalize(relativePath).toLowerCase() === 'config.json')) {
        throw new Error('A bundled config.json would replace the checked one');
      }
      // Checked before any file is restored; the error ends this source and not the import.
      const { errors } = validateSourceConfig(config);
      if (errors.length > 0) {
        const issues = errors.map(({ path, message }) => `${path}: ${message}`).join(', ');
        throw new Error(`Invalid source config: ${issues}`);
      }
      // The config written afterwards takes the slug of the entry, which can differ from the one
      // in the bundle when that name was taken.
      await restoreFiles(folder, files);
      // Last, since some systems take names such as "config.json." for the same file.
      writeFileSync(join(folder, 'config.json'), JSON.stringify({ ...config, slug }, null, 2));
    },
    // The stored credentials were given for the source that is about to go, not for the one from
    // the bundle. If they cannot be deleted, the import goes on with a warning.
    async beforeReplacing({ slug }, warnings) {
      try {
        await deps.clearSourceCredentials(getSecretsName(root), slug);
      } catch (error) {
        warnings.push(`Source '${slug}': failed to clear credentials: ${(error as Error).message}`);
      }
    },
  });
}

async function importSkills(
  root: string,
  entries: readonly SkillBundleEntry[],
  mode: ResourceImportMode,
): Promise<ResourceImportBucket> {
  const bucket = await importFolders(root, 'skill', entries, mode, {
    async build(folder, { files }) {
      await restoreFiles(folder, files);
      // Looks at the disk, so what counts is what was really restored.
      if (!existsSync(join(folder, 'SKILL.md'))) throw new Error('SKILL.md missing after restore');
    },
  });
  // Needed after the folders have changed, or the cached skills could still be the old ones.
  invalidateSkillsCache();
  return bucket;
}

interface FolderImport<T> {
  /** Fills the new folder, or throws. */
  build(folder: string, entry: T): Promise<void>;
  /**
   * Called after the new folder is built and just before the swap, and only if there is something
   * to replace. If it throws, the old folder stays.
   */
  beforeReplacing?(entry: T, warnings: string[]): Promise<void>;
}

/**
 * Handles the entries one by one, and an error while building or replacing marks that entry as
 * failed without stopping the next. What differs between the kinds comes in through the two
 * callbacks.
 */
async function importFolders<T extends { slug: string }>(
  root: string,
  kind: 'source' | 'skill',
  entries: readonly T[],
  mode: ResourceImportMode,
  { build, beforeReplacing }: FolderImport<T>,
): Promise<ResourceImportBucket> {
  const bucket = emptyBucket();
  const parent = getRecordsPath(root, kind);
  makeFolder(parent);
  for (const given of entries) {
    // What others keep in a folder of that name is nothing to skip or to replace.
    const slug = isRecordOurs(root, kind, given.slug) ? given.slug : findFreeName(root, kind, given.slug);
    // From here on the build and the report use the final name, not the one in the bundle.
    const entry = { ...given, slug };
    const target = join(parent, slug);
    // A function, because the answer can change while the build is awaited. It is asked before the
    // work starts and again before the swap.
    const isKept = () => mode !== 'overwrite' && isRecordOurs(root, kind, slug);
    if (isKept()) {
      bucket.skipped.push(slug);
      continue;
    }
    // In the same parent as the target, so that the later rename stays within one folder. The
    // random part keeps two imports of the same slug apart.
    const temporary = join(parent, `.tmp-${slug}-${randomUUID().slice(0, 8)}`);
    try {
      mkdirSync(temporary);
      await build(temporary, entry);
      if (isKept()) throw new Error('It was added by somebody else meanwhile');
      if (existsSync(target)) await beforeReplacing?.(entry, bucket.warnings);
      replaceFolder(target, temporary, (name) => isPartOf(kind, name));
      bucket.imported.push(slug);
    } catch (error) {
      // Also runs when the folder was never made; force keeps that from being an error.
      rmSync(temporary, { recursive: true, force: true });
      bucket.failed.push({ id: slug, error: (error as Error).message });
    }
  }
  return bucket;
}

/** The old folder waits aside until the new one is in its place, so that a failure leaves one of them. */
function replaceFolder(target: string, replacement: string, isPart: (name: string) => boolean): void {
  if (!existsSync(target)) {
    renameSync(replacement, target);
    return;
  }
  const aside = `${replacement}-old`;
  renameSync(target, aside);
  try {
    renameSync(replacement, target);
  } catch (error) {
    // Puts the old folder back under its name; the error then goes to the caller, which removes
    // the new one.
    renameSync(aside, target);
    throw error;
  }
  try {
    for (const name of readdirSync(aside)) {
      // Files that are not part of the record itself move over from the old folder, unless the new
      // one brings the same name. Parts of the old record stay behind and are deleted with it.
      if (!isPart(name) && !existsSync(join(target, name))) renameSync(join(aside, name), join(target, name));
    }
    rmSync(aside, { recursive: true, force: true });
  } catch (error) {
    // The new folder is already in place, so trouble with the old one is logged and the import
    // still counts as done.
    debug('[resources] Failed to remove the replaced folder:', aside, error);
  }
}

function emptyBucket(): ResourceImportBucket {
  return { imported: [], skipped: [], failed: [], warnings: [] };
}
