interface FolderRecord {
  id: string;
  name: string;
  color?: string | null;
  createdAt: number;
  updatedAt: number;
}

/** A folder of the session list. Its sessions name it in their own headers. */
export interface LoadedFolder extends FolderRecord {
  projectId: string | null;
}

/** A folder of projects. Its projects name it in their own configurations. */
export type LoadedProjectFolder = FolderRecord;

/** A folder of sources, skills, automations or flows; an entity is in at most one folder of its kind. */
export interface LoadedEntityFolder extends FolderRecord {
  memberIds: string[];
}

const ENTITY_FOLDER_KINDS = ['source', 'skill', 'automation', 'flow'] as const;
export type EntityFolderKind = (typeof ENTITY_FOLDER_KINDS)[number];

export function isEntityFolderKind(value: unknown): value is EntityFolderKind {
  return (ENTITY_FOLDER_KINDS as readonly unknown[]).includes(value);
}

export interface CreateFolderInput {
  name: string;
  color?: string;
  projectId?: string | null;
}

/** A null or missing name keeps the old one. */
export interface FolderPatch {
  name?: string | null;
  color?: string | null;
  projectId?: string | null;
  [field: string]: unknown;
}
