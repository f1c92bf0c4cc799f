/*
 * Types the requests for what chats and other entities are sorted by: labels, statuses, views,
 * projects and three families of folders. Each row starts with the workspace id, so a handler
 * needs no other source for it. Creating or updating answers the resulting object, which gives the
 * caller the stored form without a second request. The generic helpers cover rows of equal shape;
 * entity folders are written out because their `kind` comes between the workspace and the other
 * arguments.
 */
import type {
  CreateFolderInput,
  EntityFolderKind,
  FolderPatch,
  LoadedEntityFolder,
  LoadedFolder,
  LoadedProjectFolder,
} from '../../folders/types.ts';
import type { LabelConfig } from '../../labels/types.ts';
import type {
  CreateProjectInput,
  LoadedProject,
  ProjectAsset,
  ProjectConfig,
  ProjectPatch,
  UploadProjectAssetInput,
} from '../../projects/types.ts';
import type { StatusConfig } from '../../statuses/types.ts';
import type { ViewConfig } from '../../views/types.ts';

/**
 * `ListOf<LabelConfig>` is `(workspaceId: string) => LabelConfig[]`. The type has no null, so a
 * workspace without entries is answered with an empty list.
 */
type ListOf<T> = (workspaceId: string) => T[];
/**
 * Folders of chats and of projects take the same input and differ only in `T`, the loaded form
 * that comes back.
 */
type CreateFolder<T> = (workspaceId: string, input: CreateFolderInput) => T;
/**
 * Takes a patch but answers the whole folder, so a caller can replace its copy and has no need to
 * merge the patch itself.
 */
type UpdateFolder<T> = (workspaceId: string, folderId: string, patch: FolderPatch) => T;
/**
 * Needs no type parameter, as nothing comes back. A failure can't be told from the result and has
 * to arrive as an error.
 */
type DeleteFolder = (workspaceId: string, folderId: string) => void;

/**
 * "projects:getOne" accepts an id or a slug, but the other rows on a single project take the slug
 * alone. In "labels:create" the input is just `object`, so the compiler checks none of its fields.
 */
export interface OrganisingContract {
  'labels:list': ListOf<LabelConfig>;
  'labels:create': (workspaceId: string, input: object) => LabelConfig;
  'labels:delete': (workspaceId: string, labelId: string) => { stripped: number };
  'statuses:list': ListOf<StatusConfig>;
  'statuses:reorder': (workspaceId: string, orderedIds: string[]) => void;
  'views:list': ListOf<ViewConfig>;
  /** Announced by the push of the labels; views have none of their own. */
  'views:save': (workspaceId: string, views: ViewConfig[]) => void;

  'projects:get': ListOf<LoadedProject>;
  'projects:getOne': (workspaceId: string, idOrSlug: string) => LoadedProject | null;
  'projects:create': (workspaceId: string, input: CreateProjectInput) => ProjectConfig;
  /** `basedOn` has the lists of the patch as the window knew them. */
  'projects:update': (workspaceId: string, slug: string, patch: ProjectPatch, basedOn?: ProjectPatch) => ProjectConfig;
  'projects:delete': (workspaceId: string, slug: string) => void;
  'projects:listAssets': (workspaceId: string, slug: string) => ProjectAsset[];
  'projects:uploadAsset': (workspaceId: string, slug: string, input: UploadProjectAssetInput) => ProjectAsset;
  'projects:deleteAsset': (workspaceId: string, slug: string, filename: string) => void;

  'folders:get': ListOf<LoadedFolder>;
  'folders:create': CreateFolder<LoadedFolder>;
  'folders:update': UpdateFolder<LoadedFolder>;
  'folders:delete': DeleteFolder;
  'projectFolders:get': ListOf<LoadedProjectFolder>;
  'projectFolders:create': CreateFolder<LoadedProjectFolder>;
  'projectFolders:update': UpdateFolder<LoadedProjectFolder>;
  'projectFolders:delete': DeleteFolder;

  'entityFolders:get': (workspaceId: string, kind: EntityFolderKind) => LoadedEntityFolder[];
  'entityFolders:create': (workspaceId: string, kind: EntityFolderKind, input: CreateFolderInput) => LoadedEntityFolder;
  'entityFolders:update': (
    workspaceId: string,
    kind: EntityFolderKind,
    folderId: string,
    patch: FolderPatch,
  ) => LoadedEntityFolder;
  'entityFolders:delete': (workspaceId: string, kind: EntityFolderKind, folderId: string) => void;
  /** Null takes the entity out of its folder. */
  'entityFolders:setMember': (
    workspaceId: string,
    kind: EntityFolderKind,
    entityId: string,
    folderId: string | null,
  ) => void;
}
