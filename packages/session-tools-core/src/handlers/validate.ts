/*
 * Answers three validation tools: for configuration files, for a skill's SKILL.md and for the
 * syntax of a Mermaid diagram. Each handler picks what to check, leaves the judging to a validator
 * or parser, and turns the findings into a response. They differ in what counts as an error:
 * faults in configuration files are reported as a success, while an invalid skill or diagram sets
 * isError and still returns its full findings.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { z } from 'zod';
import { normalizeMermaidSource, parseMermaid } from '../mermaid/parse.ts';
import { errorResponse, errorText, jsonResponse, successResponse, textResponse, type ToolResult } from '../response.ts';
import { resolveSessionWorkingDirectory } from '../source-helpers.ts';
import type { SessionToolContext } from '../types.ts';
import { folderOf } from '../workspace-folders.ts';
import { formatValidationResult, validateSkillContent, validateSlug, type Findings } from '../validation.ts';

export const ConfigValidateSchema = z.object({
  target: z
    .enum(['config', 'sources', 'statuses', 'preferences', 'permissions', 'automations', 'tool-icons', 'all'])
    .describe('Which configuration files to check'),
  sourceSlug: z.string().optional().describe('With "sources" or "permissions": check only this source'),
});

/**
 * The entries are functions, so building the map checks nothing and only the chosen target runs.
 * The slug matters to "sources" and "permissions" alone.
 */
const configChecks = ({ validators, workspacePath: root }: SessionToolContext, slug?: string) =>
  new Map<string, () => Findings>([
    ['config', () => validators.validateConfig()],
    ['sources', () => (slug ? validators.validateSource(root, slug) : validators.validateAllSources(root))],
    ['statuses', () => validators.validateStatuses(root)],
    ['preferences', () => validators.validatePreferences()],
    ['permissions', () => validators.validatePermissions(root, slug)],
    ['automations', () => validators.validateAutomations(root)],
    ['tool-icons', () => validators.validateToolIcons()],
    ['all', () => validators.validateAll(root)],
  ]);

/** Files with faults are a success of this tool: its report names them. */
export async function handleConfigValidate(
  context: SessionToolContext,
  { target, sourceSlug }: z.output<typeof ConfigValidateSchema>,
): Promise<ToolResult> {
  const checks = configChecks(context, sourceSlug);
  const check = checks.get(target);
  // Every target of the schema has an entry, so this answers only a caller that did not go through
  // the schema. The keys of the map supply the list of valid names.
  if (!check) {
    return errorResponse(`Unknown validation target: ${target}. Valid targets: ${[...checks.keys()].join(', ')}`);
  }
  // A slug that can't be a single path segment never reaches the validators; the user gets the
  // findings about the slug instead. With other targets the slug is ignored.
  if (sourceSlug && ['sources', 'permissions'].includes(target) && !isPathSegment(sourceSlug)) {
    return successResponse(formatValidationResult(validateSlug(sourceSlug)));
  }
  try {
    return successResponse(formatValidationResult(check()));
  } catch (error) {
    return errorResponse(`Config validation failed: ${errorText(error)}`);
  }
}

export const SkillValidateSchema = z.object({
  skillSlug: z.string().describe("The skill's slug, which is also its folder name"),
});

const PROJECT_NOT_CHECKED =
  'Note: Project-level skills (.agents/skills/) were not checked — working directory could not be resolved.';

/** In the order in which the skills store looks a skill up. */
function skillPlaces(workspacePath: string, slug: string, workingDirectory?: string) {
  // For the slug "notes" and the working directory /w, the project tier gives
  // /w/.agents/skills/notes/SKILL.md.
  const place = (tier: string, skills: string) => ({ tier, path: join(skills, slug, 'SKILL.md') });
  return [
    ...(workingDirectory ? [place('project', join(workingDirectory, '.agents/skills'))] : []),
    place('workspace', folderOf(workspacePath, 'skills')),
    place('global', join(homedir(), '.velto/skills')),
  ];
}

export async function handleSkillValidate(
  { workspacePath, sessionId, fs, expandPath }: SessionToolContext,
  { skillSlug }: z.output<typeof SkillValidateSchema>,
): Promise<ToolResult> {
  // The slug becomes part of file paths below, so it has to be valid before any place is looked
  // at.
  const slug = validateSlug(skillSlug);
  if (!slug.valid) return textResponse(formatValidationResult(slug), true);

  const workingDirectory = resolveSessionWorkingDirectory(workspacePath, sessionId, expandPath);
  const note = workingDirectory ? [] : [PROJECT_NOT_CHECKED];
  const places = skillPlaces(workspacePath, skillSlug, workingDirectory);
  // The first hit wins: if a skill exists in both the project and the global tier, only the
  // project's file is checked. The report therefore names the tier.
  const found = places.find(({ path }) => fs.exists(path));
  if (!found) {
    const searched = places.map(({ path, tier }) => `\n  - ${path} (${tier})`).join('');
    const missing = `SKILL.md not found for skill "${skillSlug}". Searched:${searched}`;
    return errorResponse([missing, ...note, 'Create it with YAML frontmatter.'].join('\n\n'));
  }

  let content: string;
  // A file that exists may still be unreadable, for instance for lack of permission.
  try {
    content = fs.readFile(found.path);
  } catch (error) {
    return errorResponse(`Cannot read file: ${errorText(error)}`);
  }
  const result = validateSkillContent(content, skillSlug);
  const report = [`Validated from ${found.tier} tier: ${found.path}`, formatValidationResult(result), ...note];
  return textResponse(report.join('\n\n'), !result.valid);
}

export const MermaidValidateSchema = z.object({
  code: z.string().describe('Source of the diagram, without code fences'),
});

export async function handleMermaidValidate(
  _context: unknown,
  { code }: z.output<typeof MermaidValidateSchema>,
): Promise<ToolResult> {
  try {
    const verdict = await parseMermaid(normalizeMermaidSource(code));
    if (verdict.valid) return jsonResponse({ ...verdict, message: 'Diagram syntax is valid' });
    const suggestion = 'Check the syntax against ~/.velto/docs/mermaid.md';
    // An invalid diagram is a verdict, with the parser's message in the JSON. The catch below is
    // for a check that could not be carried out, such as one that ran out of time.
    return { ...jsonResponse({ ...verdict, suggestion }), isError: true };
  } catch (error) {
    return errorResponse(`The diagram could not be checked: ${errorText(error)}`);
  }
}
