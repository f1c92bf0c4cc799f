import { validateIconValue } from '../icons/values.ts';
import { readName } from '../utils/read-name.ts';
import { parseFrontMatter } from './front-matter.ts';
import type { SkillMetadata } from './types.ts';

interface SkillFile {
  metadata: SkillMetadata;
  body: string;
}

/** Null for a text that is no skill: one needs a name and a description. */
export function parseSkillFile(text: string): SkillFile | null {
  const file = parseFrontMatter(text);
  if (!file) return null;
  const { data, body } = file;
  const name = readName(data.name, '');
  const description = readName(data.description, '');
  if (!name || !description) return null;
  const optional = {
    globs: data.globs,
    alwaysAllow: data.alwaysAllow,
    icon: validateIconValue(data.icon, 'Skills'),
    requiredSources: normalizeRequiredSources(data.requiredSources),
  };
  const given = Object.fromEntries(Object.entries(optional).filter(([, value]) => value != null));
  return { metadata: { name, description, ...given }, body };
}

export function normalizeRequiredSources(value: unknown): string[] | undefined {
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  const slugs = entries.filter((entry) => typeof entry === 'string').map((entry) => entry.trim());
  const distinct = [...new Set(slugs)].filter(Boolean);
  return distinct.length > 0 ? distinct : undefined;
}
