/** The characters of a workspace id in a qualified skill mention, for use inside a character class. */
export const WS_ID_CHARS = '[A-Za-z0-9_ .-]';

/** Skills of the project and global tiers belong to this plugin. */
export const AGENTS_PLUGIN_NAME = '.agents';

export interface ParsedMentions {
  skills: string[];
  /** Mentioned, but not available. */
  invalidSkills: string[];
  sources: string[];
  files: string[];
  folders: string[];
}

const SLUG = '([A-Za-z0-9_-]+)';
const SOURCE = new RegExp(`\\[source:${SLUG}\\]`, 'g');
const SKILL = new RegExp(`\\[skill:(?:${WS_ID_CHARS}+:)?${SLUG}\\]`, 'g');
/**
 * Brackets that close again are part of it: the folders of web projects have names such as "[id]" and "[[...all]]". No
 * path is longer, and without the limit a text full of mentions that never end would be read to its end for each.
 */
export const MENTIONED_PATH = String.raw`((?:\[(?:\[[^[\]]*\]|[^[\]])*\]|[^\]]){1,4096})`;
const FILE = new RegExp(`\\[file:${MENTIONED_PATH}\\]`, 'g');
const FOLDER = new RegExp(`\\[folder:${MENTIONED_PATH}\\]`, 'g');

/** Each has the slug or the path as its one group. */
export const MENTION_PATTERNS = { source: SOURCE, skill: SKILL, file: FILE, folder: FOLDER } as const;

const valuesOf = (text: string, pattern: RegExp) => [
  ...new Set([...text.matchAll(pattern)].map((match) => match[1] as string)),
];

export function parseMentions(
  text: string,
  availableSkillSlugs: readonly string[],
  availableSourceSlugs: readonly string[],
): ParsedMentions {
  const skills = valuesOf(text, SKILL);
  return {
    skills: skills.filter((slug) => availableSkillSlugs.includes(slug)),
    invalidSkills: skills.filter((slug) => !availableSkillSlugs.includes(slug)),
    sources: valuesOf(text, SOURCE).filter((slug) => availableSourceSlugs.includes(slug)),
    files: valuesOf(text, FILE),
    folders: valuesOf(text, FOLDER),
  };
}

export const resolveSkillMentions = (text: string, skillNames: ReadonlyMap<string, string>) =>
  text.replace(SKILL, (_, slug: string) => `[Mentioned skill: ${skillNames.get(slug) ?? slug} (slug: ${slug})]`);

export const resolveSourceMentions = (text: string) =>
  text.replace(SOURCE, (_, slug: string) => `[Mentioned source: ${slug}]`);

const isAbsolute = (path: string) => /^(?:[/~]|[A-Za-z]:[\\/]|\\\\)/.test(path);

function marker(kind: 'file' | 'folder', path: string, workingDirectory: string): string {
  const resolved = isAbsolute(path) ? path : `${workingDirectory.replace(/\/+$/, '')}/${path}`;
  return `[Mentioned ${kind}: ${path.slice(path.lastIndexOf('/') + 1) || path} (at ${resolved})]`;
}

export const resolveFileMentions = (text: string, workingDirectory: string) =>
  text
    .replace(FILE, (_, path: string) => marker('file', path, workingDirectory))
    .replace(FOLDER, (_, path: string) => marker('folder', path, workingDirectory));

export const stripAllMentions = (text: string) => text.replace(SKILL, '$1').replace(SOURCE, '$1');

/** For text that somebody else supplied: it must neither call up a skill nor fail the turn by naming a missing one. */
export const defuseSkillMentions = (text: string) => text.replaceAll('[skill:', '[skill ');

const COMMAND = /^\s*\/[\w:-]+(?:\s|$)/;

/**
 * Agents act by themselves on a message that begins with a command. Only whoever wrote a prompt gives one: not the text
 * that is filled in at its beginning.
 */
export const withoutForeignCommand = (prompt: string, filled: string): string =>
  COMMAND.test(filled) && !/^\s*\//.test(prompt) ? `\u2060${filled}` : filled;
