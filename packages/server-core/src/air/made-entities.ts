/*
 * Finds out which skills, sources, flows and automations a run has made. The caller takes a
 * snapshot of the names before the run; afterwards madeInRun takes another, and keeps what is new
 * and also appears in the input of the run's writing tool calls.
 */
import type { ToolCall } from '@velto/shared/air/pricing/index';
import type { AirEntityKind, AirMade } from '@velto/shared/air/spec';
import { resolveAutomationsConfigPath } from '@velto/shared/automations/paths';
import { tryReadJsonFileSync } from '@velto/shared/utils/disk/files';
import { foldersIn } from '@velto/shared/utils/disk/names-in';
import { isRecord } from '@velto/shared/utils/is-record';
import { getRecordsPath } from '@velto/shared/workspaces/records';

export type EntitySnapshot = Record<AirEntityKind, string[]>;

const FOLDER_KINDS = ['skill', 'source', 'flow'] as const;
const WRITING_TOOLS = new Set(['write', 'edit', 'multiedit', 'notebookedit', 'bash']);
const MAX_INPUT_DEPTH = 6;

/**
 * The config holds lists of automations by event, flattened here into one. An automation without a
 * name is left out, and a config of another shape gives an empty list.
 */
function automationNames(root: string): string[] {
  const config = tryReadJsonFileSync(resolveAutomationsConfigPath(root));
  const matchers = isRecord(config) && isRecord(config.automations) ? Object.values(config.automations).flat() : [];
  return matchers.flatMap((matcher) => (isRecord(matcher) && typeof matcher.name === 'string' ? [matcher.name] : []));
}

export const snapshotEntities = (root: string): EntitySnapshot => ({
  skill: foldersIn(getRecordsPath(root, 'skill')),
  source: foldersIn(getRecordsPath(root, 'source')),
  flow: foldersIn(getRecordsPath(root, 'flow')),
  automation: automationNames(root),
});

function textsIn(value: unknown, depth = 0): string[] {
  if (typeof value === 'string') return [value];
  // A string is taken before the depth is checked, so one inside six nested objects or lists is
  // still found, and one inside seven is not.
  if (typeof value !== 'object' || value === null || depth >= MAX_INPUT_DEPTH) return [];
  return Object.values(value).flatMap((inner) => textsIn(inner, depth + 1));
}

/** Only what is new and was named in a writing call: others make things in the same workspace meanwhile. */
export function madeInRun(root: string, before: EntitySnapshot, calls: readonly ToolCall[]): AirMade[] {
  const writing = calls.filter(({ toolName = '' }) => WRITING_TOOLS.has(toolName.toLowerCase()));
  if (writing.length === 0) return [];
  // Windows paths are brought to forward slashes, so that skills\a\x.md matches skills/a/ below.
  const texts = writing.flatMap(({ toolInput }) => textsIn(toolInput)).map((text) => text.replaceAll('\\', '/'));
  const wasNamed = (path: string) => texts.some((text) => text.includes(path));
  const now = snapshotEntities(root);
  // The Set is for automations, as two of them may bear the same name.
  const newOf = (kind: AirEntityKind) => [...new Set(now[kind])].filter((slug) => !before[kind].includes(slug));
  const inFolders = FOLDER_KINDS.flatMap((kind) =>
    newOf(kind).flatMap((slug) => (wasNamed(`${kind}s/${slug}/`) ? [{ kind, slug }] : [])),
  );
  // Automations share one config file, so a call that names the file vouches for every new name in
  // it.
  const automations = wasNamed('automations.json') ? newOf('automation') : [];
  return [...inFolders, ...automations.map((name) => ({ kind: 'automation' as const, slug: name, name }))];
}
