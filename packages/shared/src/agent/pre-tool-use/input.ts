/*
 * Rewrites the input of a tool call before it is checked further or run: it expands "~" in paths,
 * removes the model's own notes and puts the right plugin name before a skill. Each rewrite
 * returns an InputChange and leaves the given record untouched, so the steps can be chained by
 * handing on its input. Skill names are settled by looking on disk for the folder that holds the
 * skill.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { AGENTS_PLUGIN_NAME } from '../../mentions/index.ts';
import { PROJECT_AGENT_SKILLS_DIR } from '../../skills/storage.ts';
import { expandPath } from '../../utils/paths.ts';
import { getWorkspaceSkillsPath } from '../../workspaces/paths.ts';

export type ToolInput = Record<string, unknown>;
export interface InputChange {
  modified: boolean;
  /** A new record when modified, else the one given. */
  input: ToolInput;
}
type Debug = ((message: string) => void) | undefined;

const FILE_PATH_TOOLS: ReadonlySet<string> = new Set([
  'Read',
  'Write',
  'Edit',
  'MultiEdit',
  'Glob',
  'Grep',
  'NotebookEdit',
]);
/**
 * The keys are the input fields to expand, the values their names in the debug message.
 */
const PATH_FIELDS = { file_path: 'path', notebook_path: 'notebook path', path: 'search path' };

export function expandToolPaths(toolName: string, input: ToolInput, onDebug?: Debug): InputChange {
  if (!FILE_PATH_TOOLS.has(toolName)) return { modified: false, input };
  const changed = Object.entries(PATH_FIELDS).flatMap(([field, name]) => {
    const path = input[field];
    // Fields that need no change yield nothing, so an empty list below means that the input can be
    // returned as it is.
    if (typeof path !== 'string' || !path.startsWith('~')) return [];
    const expanded = expandPath(path);
    onDebug?.(`Expanding ${name}: ${path} → ${expanded}`);
    return [[field, expanded] as const];
  });
  return changed.length > 0
    ? { modified: true, input: { ...input, ...Object.fromEntries(changed) } }
    : { modified: false, input };
}

/** The model explains its call in two keys of its own, which no tool knows. */
export function stripToolMetadata(toolName: string, input: ToolInput, onDebug?: Debug): InputChange {
  // Tests for the keys and not their values, since a key with an undefined or empty value would
  // still reach the tool.
  if (!('_intent' in input) && !('_displayName' in input)) return { modified: false, input };
  const { _intent, _displayName, ...rest } = input;
  onDebug?.(
    `Stripped tool metadata from ${toolName}: _intent=${Boolean(_intent)}, _displayName=${Boolean(_displayName)}`,
  );
  return { modified: true, input: rest };
}

/** The user's own skills and commands in the agent program's folder belong to no plugin. */
function isProgramSkill(name: string): boolean {
  const folder = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
  const files = [join(folder, 'skills', name, 'SKILL.md'), join(folder, 'commands', `${name}.md`)];
  // The name is tested before the disk is touched, because it becomes part of a path.
  return isPathSegment(name) && files.some((file) => existsSync(file));
}

/** Skills are known to the agent under the name of the plugin that holds them, which models guess wrong. */
export function qualifySkillName(
  input: ToolInput,
  workspaceSlug: string,
  workspaceRootPath?: string,
  workingDirectory?: string,
  onDebug?: Debug,
): InputChange {
  const { skill } = input;
  // Without a colon lastIndexOf gives -1, so the slice starts at 0 and keeps the whole name;
  // "ws:plan" gives "plan".
  const bareSlug = typeof skill === 'string' ? skill.slice(skill.lastIndexOf(':') + 1) : '';
  if (typeof skill !== 'string' || !bareSlug) return { modified: false, input };
  const isGuess = !workspaceRootPath;
  // With a workspace folder the model's prefix is dropped and worked out anew. Without one nothing
  // can be looked up, so a given prefix stays and a bare name gets that of the workspace.
  const qualified = workspaceRootPath
    ? resolveSkillPlugin(bareSlug, workspaceSlug, workspaceRootPath, workingDirectory)
    : skill.includes(':')
      ? skill
      : `${workspaceSlug}:${skill}`;
  // The name is looked up as the model gave it, so a bare "plan" in the program's folder stays
  // bare even if the workspace has a skill called "plan".
  if (qualified === skill || isProgramSkill(skill)) return { modified: false, input };
  onDebug?.(`Skill tool: qualified "${skill}" → "${qualified}"${isGuess ? ' (legacy fallback)' : ''}`);
  return { modified: true, input: { ...input, skill: qualified } };
}

/**
 * The order decides when several places hold the same slug: the project's folder, then the
 * workspace, then the user's home. A skill found nowhere gets the workspace's prefix.
 */
export function resolveSkillPlugin(
  bareSlug: string,
  workspaceSlug: string,
  workspaceRootPath: string,
  workingDirectory?: string,
): string {
  const has = (folder: string) => isPathSegment(bareSlug) && existsSync(join(folder, bareSlug, 'SKILL.md'));
  const shared = `${AGENTS_PLUGIN_NAME}:${bareSlug}`;
  const own = `${workspaceSlug}:${bareSlug}`;
  if (workingDirectory && has(join(workingDirectory, PROJECT_AGENT_SKILLS_DIR))) return shared;
  if (has(getWorkspaceSkillsPath(workspaceRootPath))) return own;
  return has(join(homedir(), '.velto', 'skills')) ? shared : own;
}
