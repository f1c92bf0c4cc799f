/*
 * Gathers chosen sources, skills and automations of a workspace into one bundle. The kinds are
 * read one after another, and all steps push to one shared list of warnings, so that a resource
 * that is missing, too large or invalid is left out while the others go on. Secrets are removed in
 * two passes: configs and matchers are sanitized as they are gathered, then everything gathered is
 * searched for secrets that this installation knows. The total size is measured last, and
 * exceeding it gives a warning beside the bundle, not a refusal.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { AUTOMATIONS_CONFIG_FILE } from '../automations/constants.ts';
import { generateShortId, resolveAutomationsConfigPath } from '../automations/paths.ts';
import { validateAutomationsConfig } from '../automations/validation.ts';
import {
  collectDirectoryFiles,
  MAX_BUNDLE_SIZE_BYTES,
  measureDirectoryFiles,
} from '../sessions/bundles/bundle-files.ts';
import { getSourcePath, loadSourceConfig } from '../sources/storage.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { createPauses } from '../utils/pauses.ts';
import { getWorkspaceSkillsPath } from '../workspaces/paths.ts';
import { placeOf } from '../workspaces/places.ts';
import { withOthers } from '../workspaces/settings-file.ts';
import { getRecordsPath, listRecords } from '../workspaces/records.ts';
import { hideSecrets } from '../mcp/quoted-secrets.ts';
import { readKnownSecrets, withoutKnownSecrets } from './known-secrets.ts';
import { measureBundle } from './measure-bundle.ts';
import { sanitizeAutomationMatcher, sanitizeSourceConfig } from './strip-secrets.ts';
import type {
  AutomationBundleEntry,
  ExportResourcesOptions,
  ExportResult,
  ResourceBundle,
  SkillBundleEntry,
  SourceBundleEntry,
} from './types.ts';

/**
 * Derived from the limit itself so that message and check agree: a limit of 50 * 1024 * 1024 would
 * read "50MB size limit".
 */
const LIMIT_TEXT = `${MAX_BUNDLE_SIZE_BYTES / 1024 / 1024}MB size limit`;

/** A resource that can't be exported becomes a warning. */
export async function exportResources(root: string, options: ExportResourcesOptions): Promise<ExportResult> {
  const warnings: string[] = [];
  const { sources, skills, automations } = options;
  const sourceWorkspace = readWorkspaceName(root);
  // A kind that was not asked for is absent from the bundle, while one that was asked for and
  // yielded nothing is an empty list.
  const bundle: ResourceBundle = {
    version: 1,
    exportedAt: Date.now(),
    ...(sourceWorkspace && { sourceWorkspace }),
    resources: {
      ...(sources && { sources: await exportSources(root, sources, warnings) }),
      ...(skills && { skills: await exportSkills(root, skills, warnings) }),
      ...(automations && { automations: exportAutomations(root, automations, warnings) }),
    },
  };
  // Changes the gathered entries in place, so it has to come after all three kinds and before the
  // measuring, as replaced text can alter the size.
  await hideKnownSecrets(root, bundle.resources, warnings);
  // Folders that each pass their own check can still be too much together: two of 0.6 times the
  // limit make 1.2.
  if (measureBundle(bundle) > MAX_BUNDLE_SIZE_BYTES) {
    warnings.push(`Bundle exceeds ${LIMIT_TEXT}`);
  }
  return { bundle, warnings };
}

/** A guide, a skill or a prompt can quote a key that belongs elsewhere. */
async function hideKnownSecrets(root: string, resources: ResourceBundle['resources'], warnings: string[]) {
  const { sources = [], skills = [], automations = [] } = resources;
  const secrets = await readKnownSecrets(root);
  const pause = createPauses();
  for (const entry of [...sources, ...skills]) {
    for (const [index, file] of entry.files.entries()) {
      entry.files[index] = withoutKnownSecrets(file, secrets);
      // An untouched file comes back as the same object, so comparing identity is enough to tell
      // whether something was hidden.
      if (entry.files[index] !== file) warnings.push(`'${entry.slug}': stripped secrets in ${file.relativePath}`);
      await pause();
    }
  }
  // The earlier sanitizing looked at one config at a time; here the known secrets of the whole
  // installation are looked for.
  for (const entry of sources) entry.config = hideSecrets(entry.config, secrets);
  for (const entry of automations) entry.matcher = hideSecrets(entry.matcher, secrets);
}

async function exportSources(root: string, wanted: 'all' | string[], warnings: string[]): Promise<SourceBundleEntry[]> {
  const entries: SourceBundleEntry[] = [];
  for (const slug of selectSlugs(root, 'source', wanted)) {
    // The name may come straight from the caller, so it is tested as a single path segment before
    // a path is built from it.
    if (!isPathSegment(slug) || !existsSync(getSourcePath(root, slug))) {
      warnings.push(`Source '${slug}' not found, skipping`);
      continue;
    }
    // Measured before collecting, because collecting holds the contents of all files in memory.
    if (await isTooLarge(getSourcePath(root, slug))) {
      warnings.push(`Source '${slug}' exceeds ${LIMIT_TEXT}, skipping`);
      continue;
    }
    const stored = loadSourceConfig(root, slug);
    if (!stored) {
      warnings.push(`Source '${slug}' has invalid config, skipping`);
      continue;
    }
    const { config, warnings: stripped } = sanitizeSourceConfig(stored);
    warnings.push(...stripped);
    // The raw config.json would bring back what sanitizing just removed. The cleaned config
    // travels in its own field, and the import refuses a bundled file of that name.
    const files = await collectDirectoryFiles(getSourcePath(root, slug), { skipFiles: new Set(['config.json']) });
    entries.push({ slug, config, files });
  }
  return entries;
}

async function exportSkills(root: string, wanted: 'all' | string[], warnings: string[]): Promise<SkillBundleEntry[]> {
  const entries: SkillBundleEntry[] = [];
  const folder = getWorkspaceSkillsPath(root);
  for (const slug of selectSlugs(root, 'skill', wanted)) {
    if (!isPathSegment(slug) || !existsSync(join(folder, slug))) {
      warnings.push(`Skill '${slug}' not found, skipping`);
      continue;
    }
    if (await isTooLarge(join(folder, slug))) {
      warnings.push(`Skill '${slug}' exceeds ${LIMIT_TEXT}, skipping`);
      continue;
    }
    const files = await collectDirectoryFiles(join(folder, slug));
    // Has to lie at the top of the folder: "docs/SKILL.md" does not count.
    if (files.some(({ relativePath }) => relativePath === 'SKILL.md')) entries.push({ slug, files });
    else warnings.push(`Skill '${slug}' missing SKILL.md, skipping`);
  }
  return entries;
}

function exportAutomations(root: string, wanted: 'all' | true | string[], warnings: string[]): AutomationBundleEntry[] {
  const all = readAutomations(root, warnings);
  // Both 'all' and true take everything; a list is matched by id or name.
  const selected = Array.isArray(wanted) ? selectAutomations(all, wanted, warnings) : all;
  return selected.map((entry) => {
    const { matcher, warnings: stripped } = sanitizeAutomationMatcher(entry.matcher, entry.name ?? entry.id);
    warnings.push(...stripped);
    return { ...entry, matcher };
  });
}

/**
 * Each failure ends in a warning and an empty list, so a broken file does not stop the export of
 * sources and skills.
 */
function readAutomations(root: string, warnings: string[]): AutomationBundleEntry[] {
  const path = resolveAutomationsConfigPath(root);
  if (!existsSync(path)) {
    warnings.push('No automations.json found in workspace');
    return [];
  }
  let content: unknown;
  try {
    content = withOthers(root, AUTOMATIONS_CONFIG_FILE, readJsonFileSync(path));
  } catch (error) {
    warnings.push(`Failed to read automations.json: ${(error as Error).message}`);
    return [];
  }
  const { config, errors } = validateAutomationsConfig(content);
  if (!config) {
    warnings.push(`automations.json is invalid: ${errors.join('; ')}`);
    return [];
  }
  // Flattens the lists by event: two matchers under one event and one under another give three
  // entries. Each keeps its event, since the import files it under that again.
  return Object.entries(config.automations).flatMap(([event, matchers]) =>
    matchers.map((matcher) => {
      // The import recognizes automations by id, so one without gets an id here, the same in the
      // entry and in its matcher. It is not written back to the workspace.
      const id = matcher.id || generateShortId();
      return { id, ...(matcher.name && { name: matcher.name }), event, matcher: { ...matcher, id } };
    }),
  );
}

function selectAutomations(
  all: readonly AutomationBundleEntry[],
  selectors: readonly string[],
  warnings: string[],
): AutomationBundleEntry[] {
  // A set, so that an automation named twice, once by id and once by name, is exported once, at
  // the place of its first match.
  const selected = new Set<AutomationBundleEntry>();
  for (const selector of selectors) {
    const found = all.filter(({ id, name }) => id === selector || (name && name === selector));
    if (found.length === 0) warnings.push(`Automation selector '${selector}' did not match any automation`);
    // A shared name is ambiguous and gets a warning, yet all matches are taken: two automations
    // called "Daily" both go along. If the selector is also the id of one of them, there is no
    // warning.
    if (found.length > 1 && found.every(({ id }) => id !== selector)) {
      warnings.push(`Automation name '${selector}' matched ${found.length} automations`);
    }
    for (const entry of found) selected.add(entry);
  }
  return [...selected];
}

function selectSlugs(root: string, kind: 'source' | 'skill', wanted: 'all' | string[]): string[] {
  if (!existsSync(getRecordsPath(root, kind))) return [];
  // Names in a list are passed on as given; the callers check them.
  return wanted === 'all' ? listRecords(root, kind) : wanted;
}

/** No import would take it, and a skill with a whole tool chain in its folder does not fit into memory. */
async function isTooLarge(folder: string): Promise<boolean> {
  return (await measureDirectoryFiles(folder)) > MAX_BUNDLE_SIZE_BYTES;
}

/**
 * The name is optional in a bundle, so a config that is missing, unreadable or nameless just
 * leaves it out.
 */
function readWorkspaceName(root: string): string | undefined {
  try {
    const config = readJsonFileSync(placeOf(root, 'config.json'));
    return isRecord(config) && typeof config.name === 'string' && config.name ? config.name : undefined;
  } catch {
    return undefined;
  }
}
