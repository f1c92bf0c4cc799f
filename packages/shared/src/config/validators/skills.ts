/*
 * Checks a skill's folder, its SKILL.md and its icon. `validateSkill` stops at a missing folder or
 * file with an error; otherwise it combines the findings of `validateSkillContent` with an icon
 * warning. The content check needs just the text and the slug and touches no disk.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { SkillMetadataSchema } from '@velto/session-tools-core/validation';
import { splitFrontMatter } from '../../skills/front-matter.ts';
import { getWorkspaceSkillsPath } from '../../workspaces/paths.ts';
import type { ValidationResult } from '../validation-result.ts';
import { Findings, oneError } from '../checks/findings.ts';
import { validateEach } from './folders.ts';
import { checkFile, checkValue } from '../checks/json-file.ts';
import { messageOf } from '../../utils/message-of.ts';

const ICON_FILES = ['icon.svg', 'icon.png', 'icon.jpg', 'icon.jpeg'];
const ICON_SITES = 'lucide.dev, simpleicons.org, or heroicons.com';

export function validateSkill(workspaceRootPath: string, slug: string): ValidationResult {
  const folder = join(getWorkspaceSkillsPath(workspaceRootPath), slug);
  const file = `skills/${slug}/SKILL.md`;
  if (!existsSync(folder)) return oneError(`skills/${slug}`, `Skill folder '${slug}' does not exist`);
  return checkFile(join(folder, 'SKILL.md'), file, {
    missing: () => oneError(file, 'SKILL.md not found', 'Create a SKILL.md file with YAML frontmatter'),
    content: (text) => {
      // The icon finding is filed under the folder, while the content check names SKILL.md.
      const findings = new Findings(`skills/${slug}/`);
      findings.add(validateSkillContent(text, slug));
      // One of the names is enough, and only its existence counts, so an empty file passes.
      if (!ICON_FILES.some((name) => existsSync(join(folder, name)))) {
        const search = `Search for '${slug.replaceAll('-', ' ')} icon' on ${ICON_SITES}`;
        findings.warn('icon', 'No icon found', `${search}. Save as icon.svg in the skill folder.`);
      }
      return findings.result();
    },
  });
}

export const validateAllSkills = (workspaceRootPath: string): ValidationResult =>
  validateEach(workspaceRootPath, 'skill', validateSkill);

export function validateSkillContent(text: string, slug: string): ValidationResult {
  const file = `skills/${slug}/SKILL.md`;
  const findings = new Findings(file);
  let parts: ReturnType<typeof splitFrontMatter>;
  // Without parsed front matter neither fields nor body can be judged, so this error is returned
  // alone, even if the slug is wrong too.
  try {
    parts = splitFrontMatter(text);
  } catch (error) {
    const suggestion = 'See ~/.velto/docs/skills.md for SKILL.md format reference';
    findings.error('frontmatter', `Invalid YAML frontmatter: ${messageOf(error)}`, suggestion);
    return findings.result();
  }
  // Hyphens may stand anywhere, so `-abc` passes here.
  if (!/^[a-z0-9-]+$/.test(slug)) {
    const message = 'Slug must be lowercase alphanumeric with hyphens';
    findings.error('slug', message, `Rename folder to '${suggestSlug(slug)}'`, `skills/${slug}`);
  }
  // Text without front matter has no data; the empty object lets the schema report `name` and
  // `description` as missing.
  findings.add(checkValue(parts.data ?? {}, file, SkillMetadataSchema));
  if (!parts.body.trim()) {
    findings.error(
      'content',
      'Skill content is empty (nothing after frontmatter)',
      'Add instructions after the frontmatter describing what the skill should do',
    );
  }
  return findings.result();
}

/**
 * Each run of other characters becomes one hyphen, then outer hyphens are cut and repeated ones
 * joined: `My Skill` gives `my-skill`. `___` shrinks to `-` and then to nothing, so the fixed name
 * takes its place.
 */
function suggestSlug(slug: string): string {
  const plain = slug.toLowerCase().replace(/[^a-z0-9-]+/g, '-');
  return plain.replace(/^-+|-+$/g, '').replace(/-+/g, '-') || 'valid-slug-name';
}
