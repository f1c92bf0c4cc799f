/** A column that a project defines for its own board. */
export interface KanbanColumnDef {
  id: string;
  name: string;
  color?: string;
  /** Status that a card gets when it is dropped into the column. */
  dropStatusId?: string;
}

export interface ProjectConfig {
  /** "proj_" and eight hexadecimal digits; never changes. */
  id: string;
  /** Name of the project's folder; never changes. */
  slug: string;
  name: string;
  description?: string;
  /** Where the project's sessions work unless they choose otherwise. */
  workingDirectory?: string;
  /** Longer instructions for the agent. */
  details?: string;
  /** The project's colour as a hex value. */
  colorTheme?: string;
  createdAt: number;
  updatedAt: number;
  /** The project folder that the project sits in. */
  folderId?: string | null;
  kanbanColumns?: KanbanColumnDef[];
}

export interface LoadedProject {
  config: ProjectConfig;
  folderPath: string;
  assetsPath: string;
  workspaceRootPath: string;
  /** Name of the workspace's folder, not the id of the workspace's entry in the configuration. */
  workspaceId: string;
}

export interface ProjectAsset {
  filename: string;
  sizeBytes: number;
  mimeType: string;
  uploadedAt: number;
  absolutePath: string;
}

export interface CreateProjectInput {
  name: string;
  description?: string;
  workingDirectory?: string;
  details?: string;
  colorTheme?: string;
}

export type ProjectPatch = { [K in keyof ProjectConfig]?: ProjectConfig[K] | null };

/** The first content that is present, in this order, becomes the asset. */
export interface UploadProjectAssetInput {
  filename: string;
  base64?: string;
  text?: string;
  sourcePath?: string;
}
