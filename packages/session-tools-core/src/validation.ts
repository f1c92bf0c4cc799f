/*
 * Checks slugs, JSON files, skill files and source configs, and hands back what is wrong as lists
 * of findings. One helper builds the results, so validity follows from the error list, and the
 * larger checks are put together from the results of smaller ones. JSON that cannot be parsed and
 * front matter that cannot be split become findings too, so a caller has one shape to deal with. A
 * finished result can then be turned into text for reading.
 */
import { existsSync, readFileSync } from 'node:fs';
import { z } from 'zod';
import { splitFrontMatter } from './front-matter.ts';
import { errorText } from './response.ts';
import type { ValidationIssue } from './types.ts';

export type Finding = Pick<ValidationIssue, 'path' | 'message' | 'suggestion'> & Partial<Pick<ValidationIssue, 'file'>>;

/** A validation result as far as the report shows it. */
export interface Findings {
  valid: boolean;
  errors: Finding[];
  warnings: Finding[];
}

/**
 * Validity depends on the errors alone: a result that holds nothing but warnings still passes.
 */
const resultOf = (errors: Finding[], warnings: Finding[] = []): Findings => ({
  valid: errors.length === 0,
  errors,
  warnings,
});

export const validResult = (): Findings => resultOf([]);

export const invalidResult = (path: string, message: string, suggestion?: string): Findings =>
  resultOf([{ path, message, suggestion }]);

/**
 * Works out validity anew from the joined errors, so one failed part fails the whole. Without
 * arguments the result is valid.
 */
export const mergeResults = (...results: Findings[]): Findings =>
  resultOf(
    results.flatMap(({ errors }) => errors),
    results.flatMap(({ warnings }) => warnings),
  );

export function formatValidationResult({ valid, errors, warnings }: Findings): string {
  // Absent or empty parts are dropped before joining, so a finding without a file has no stray
  // colon in front.
  const line = ({ file, path, message }: Finding) => `  - ${[file, path, message].filter(Boolean).join(': ')}`;
  // Suggestions are printed for errors; warnings go through `line` and show none.
  const withSuggestion = (error: Finding) => line(error) + (error.suggestion ? `\n    → ${error.suggestion}` : '');
  return [
    valid ? '✓ Validation passed' : '✗ Validation failed',
    ...(errors.length ? ['', 'Errors:', ...errors.map(withSuggestion)] : []),
    ...(warnings.length ? ['', 'Warnings:', ...warnings.map(line)] : []),
  ].join('\n');
}

/**
 * `JSON.parse` rejects a leading byte order mark, and reading as UTF-8 leaves it in the text.
 */
export const stripBom = (text: string): string => text.replace(/^\uFEFF/, '');

export function readJsonFile(filePath: string): { success: true; data: unknown } | { success: false; error: string } {
  if (!existsSync(filePath)) return { success: false, error: 'File not found' };
  try {
    return { success: true, data: JSON.parse(stripBom(readFileSync(filePath, 'utf8'))) };
  } catch (error) {
    return { success: false, error: `Invalid JSON: ${errorText(error)}` };
  }
}

/**
 * Arrays pass as well; the field check then finds them lacking names such as `slug`.
 */
const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

function validateHasFields(value: unknown, fields: readonly string[]): Findings {
  if (!isObject(value)) return invalidResult('config', 'Config must be an object');
  // Presence is what counts: a field set to null or '' is not missing, while an inherited name
  // such as `toString` is.
  const missing = fields.filter((field) => !Object.hasOwn(value, field));
  return resultOf(missing.map((field) => ({ path: field, message: `Missing required field: ${field}` })));
}

export function validateJsonFileHasFields(filePath: string, requiredFields: readonly string[]): Findings {
  const file = readJsonFile(filePath);
  if (!file.success) return invalidResult(filePath, file.error, 'Check file exists and contains valid JSON');
  // With nothing required the object check is skipped too, so a file that holds just a number
  // passes.
  return requiredFields.length ? validateHasFields(file.data, requiredFields) : validResult();
}

/**
 * The first half needs two characters or more, so the second admits a single one. `a--b` matches;
 * `-a` and `a-` do not.
 */
export const SLUG_REGEX = /^[a-z0-9][a-z0-9-]*[a-z0-9]$|^[a-z0-9]$/;

export function validateSlug(slug: string): Findings {
  if (SLUG_REGEX.test(slug)) return validResult();
  // Joins the runs of letters and digits: 'My Skill!' gives 'my-skill'. Text without any, such as
  // '---', matches nothing and gets the fixed example.
  const suggested = (slug.toLowerCase().match(/[a-z0-9]+/g) ?? ['valid-slug-name']).join('-');
  return invalidResult('slug', 'Slug must be lowercase alphanumeric with hyphens', `Suggested: '${suggested}'`);
}

export const SkillMetadataSchema = z.object({
  name: z.string().min(1, "Add a 'name' field with a human-readable title"),
  description: z.string().min(1, "Add a 'description' field explaining what this skill does"),
  globs: z.array(z.string()).optional(),
  alwaysAllow: z.array(z.string()).optional(),
  icon: z.string().optional(),
  requiredSources: z.array(z.string()).optional(),
});

const EMPTY_SKILL: Finding = {
  path: 'content',
  message: 'Skill content is empty (nothing after frontmatter)',
  suggestion: 'Add instructions after the frontmatter describing what the skill should do',
};

export function validateSkillContent(markdownContent: string, slug: string): Findings {
  let skill: ReturnType<typeof splitFrontMatter>;
  try {
    skill = splitFrontMatter(markdownContent);
  } catch (error) {
    const message = `Invalid YAML frontmatter: ${errorText(error)}`;
    return invalidResult('frontmatter', message, 'Check YAML syntax in frontmatter section');
  }
  // Without front matter an empty object is checked, so the report names the missing fields one by
  // one.
  const issues = SkillMetadataSchema.safeParse(skill.data ?? {}).error?.issues ?? [];
  // Slug, metadata and body are judged together, so one run shows the problems of all three. An
  // issue with an empty path concerns the front matter as a whole and is filed under SKILL.md.
  return resultOf([
    ...validateSlug(slug).errors,
    ...issues.map(({ path, message }) => ({ path: path.join('.') || 'SKILL.md', message })),
    ...(skill.body.trim() ? [] : [EMPTY_SKILL]),
  ]);
}

export const SOURCE_CONFIG_REQUIRED_FIELDS: readonly string[] = ['slug', 'name', 'type'];
export const SOURCE_TYPES: readonly string[] = ['mcp', 'api', 'local', 'browser'];

function validateSourceType(type: unknown): Findings {
  // A missing type passes here because the check for required fields already reports it; otherwise
  // it would be listed twice.
  if (type === undefined || SOURCE_TYPES.includes(type as string)) return validResult();
  return invalidResult('type', `Invalid type: ${String(type)}. Must be one of: ${SOURCE_TYPES.join(', ')}`);
}

export function validateSourceConfigBasic(config: unknown): Findings {
  const fields = validateHasFields(config, SOURCE_CONFIG_REQUIRED_FIELDS);
  // Slug and type cannot be read from a value that is no object, and `fields` already holds that
  // error.
  if (!isObject(config)) return fields;
  const slug = typeof config.slug === 'string' ? validateSlug(config.slug) : validResult();
  return mergeResults(fields, validateSourceType(config.type), slug);
}
