import type {
  CreateFolderInput,
  EntityFolderKind,
  FolderPatch,
  LoadedEntityFolder,
  LoadedFolder,
  LoadedProjectFolder,
} from '@velto/shared/folders/types';
import type { LabelConfig } from '@velto/shared/labels/types';
import type {
  CreateProjectInput,
  LoadedProject,
  ProjectAsset,
  ProjectConfig,
  ProjectPatch,
  UploadProjectAssetInput,
} from '@velto/shared/projects/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { StatusConfig } from '@velto/shared/statuses/types';
import type { ViewConfig } from '@velto/shared/views/types';
import { invoke, listener, type ChannelMap } from './entry.ts';

type ListOf<T> = (workspaceId: string) => T[];
type CreateFolder<T> = (workspaceId: string, input: CreateFolderInput) => T;
type UpdateFolder<T> = (workspaceId: string, folderId: string, patch: FolderPatch) => T;
type DeleteFolder = (workspaceId: string, folderId: string) => void;

export const organising = {
  listLabels: invoke<ListOf<LabelConfig>>(C.labels.LIST),
  createLabel: invoke<(workspaceId: string, input: object) => LabelConfig>(C.labels.CREATE),
  deleteLabel: invoke<(workspaceId: string, labelId: string) => unknown>(C.labels.DELETE),
  onLabelsChanged: listener(C.labels.CHANGED),
  listStatuses: invoke<ListOf<StatusConfig>>(C.statuses.LIST),
  reorderStatuses: invoke<(workspaceId: string, orderedIds: string[]) => void>(C.statuses.REORDER),
  onStatusesChanged: listener(C.statuses.CHANGED),
  listViews: invoke<ListOf<ViewConfig>>(C.views.LIST),
  /** Announced by the push of the labels; views have none of their own. */
  saveViews: invoke<(workspaceId: string, views: ViewConfig[]) => void>(C.views.SAVE),

  getProjects: invoke<ListOf<LoadedProject>>(C.projects.GET),
  getProject: invoke<(workspaceId: string, idOrSlug: string) => LoadedProject | null>(C.projects.GET_ONE),
  createProject: invoke<(workspaceId: string, input: CreateProjectInput) => ProjectConfig>(C.projects.CREATE),
  updateProject: invoke<(workspaceId: string, slug: string, patch: ProjectPatch) => ProjectConfig>(C.projects.UPDATE),
  deleteProject: invoke<(workspaceId: string, slug: string) => void>(C.projects.DELETE),
  listProjectAssets: invoke<(workspaceId: string, slug: string) => ProjectAsset[]>(C.projects.LIST_ASSETS),
  uploadProjectAsset: invoke<(workspaceId: string, slug: string, input: UploadProjectAssetInput) => ProjectAsset>(
    C.projects.UPLOAD_ASSET,
  ),
  deleteProjectAsset: invoke<(workspaceId: string, slug: string, filename: string) => void>(C.projects.DELETE_ASSET),
  onProjectsChanged: listener(C.projects.CHANGED),

  getFolders: invoke<ListOf<LoadedFolder>>(C.folders.GET),
  createFolder: invoke<CreateFolder<LoadedFolder>>(C.folders.CREATE),
  updateFolder: invoke<UpdateFolder<LoadedFolder>>(C.folders.UPDATE),
  deleteFolder: invoke<DeleteFolder>(C.folders.DELETE),
  onFoldersChanged: listener(C.folders.CHANGED),
  getProjectFolders: invoke<ListOf<LoadedProjectFolder>>(C.projectFolders.GET),
  createProjectFolder: invoke<CreateFolder<LoadedProjectFolder>>(C.projectFolders.CREATE),
  updateProjectFolder: invoke<UpdateFolder<LoadedProjectFolder>>(C.projectFolders.UPDATE),
  deleteProjectFolder: invoke<DeleteFolder>(C.projectFolders.DELETE),
  onProjectFoldersChanged: listener(C.projectFolders.CHANGED),

  getEntityFolders: invoke<(workspaceId: string, kind: EntityFolderKind) => LoadedEntityFolder[]>(C.entityFolders.GET),
  createEntityFolder: invoke<
    (workspaceId: string, kind: EntityFolderKind, input: CreateFolderInput) => LoadedEntityFolder
  >(C.entityFolders.CREATE),
  updateEntityFolder: invoke<
    (workspaceId: string, kind: EntityFolderKind, folderId: string, patch: FolderPatch) => LoadedEntityFolder
  >(C.entityFolders.UPDATE),
  deleteEntityFolder: invoke<(workspaceId: string, kind: EntityFolderKind, folderId: string) => void>(
    C.entityFolders.DELETE,
  ),
  /** Null takes the entity out of its folder. */
  setEntityFolderMember: invoke<
    (workspaceId: string, kind: EntityFolderKind, entityId: string, folderId: string | null) => void
  >(C.entityFolders.SET_MEMBER),
  onEntityFoldersChanged: listener(C.entityFolders.CHANGED),
} satisfies ChannelMap;
