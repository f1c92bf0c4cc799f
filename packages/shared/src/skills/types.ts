/** The header block of a skill's `SKILL.md`. */
export interface SkillMetadata {
  name: string;
  description: string;
  /** File patterns the skill applies to. */
  globs?: string[];
  /** Shown only: a skill that came with a repository must not be able to lift the session's mode. */
  alwaysAllow?: string[];
  /** An emoji or the address of an image. */
  icon?: string;
  /** Slugs of the sources that the skill needs. */
  requiredSources?: string[];
}

/** Where a skill was found; a later tier replaces a skill of the same slug from an earlier one. */
export type SkillSource = 'global' | 'workspace' | 'project';

export interface LoadedSkill {
  /** Name of the skill's folder. */
  slug: string;
  metadata: SkillMetadata;
  /** The instructions below the header block. */
  content: string;
  iconPath?: string;
  path: string;
  source: SkillSource;
}

export type SkillFolderEntry =
  | { name: string; type: 'directory'; children: SkillFolderEntry[] }
  | { name: string; type: 'file'; size: number };
