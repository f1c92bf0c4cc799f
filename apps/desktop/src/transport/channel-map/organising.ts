/*
 * Tabulates the operations on labels, statuses, views, projects and three separate families of
 * folders. Most groups pair their requests with a listener for changes; views have none here, so a
 * page learns of a change to them by listing again.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * The three folder groups use the same channel keys, such as `GET` and `CREATE`, so the prefix in
 * the method name is what keeps them apart. It has to stay: when `index.ts` spreads the tables
 * together, a later entry silently replaces an earlier one of the same name.
 */
export const organising = {
  listLabels: invoke(C.labels.LIST),
  createLabel: invoke(C.labels.CREATE),
  deleteLabel: invoke(C.labels.DELETE),
  onLabelsChanged: listener(C.labels.CHANGED),
  listStatuses: invoke(C.statuses.LIST),
  reorderStatuses: invoke(C.statuses.REORDER),
  onStatusesChanged: listener(C.statuses.CHANGED),
  listViews: invoke(C.views.LIST),
  saveViews: invoke(C.views.SAVE),

  getProjects: invoke(C.projects.GET),
  getProject: invoke(C.projects.GET_ONE),
  createProject: invoke(C.projects.CREATE),
  updateProject: invoke(C.projects.UPDATE),
  deleteProject: invoke(C.projects.DELETE),
  listProjectAssets: invoke(C.projects.LIST_ASSETS),
  uploadProjectAsset: invoke(C.projects.UPLOAD_ASSET),
  deleteProjectAsset: invoke(C.projects.DELETE_ASSET),
  onProjectsChanged: listener(C.projects.CHANGED),

  getFolders: invoke(C.folders.GET),
  createFolder: invoke(C.folders.CREATE),
  updateFolder: invoke(C.folders.UPDATE),
  deleteFolder: invoke(C.folders.DELETE),
  onFoldersChanged: listener(C.folders.CHANGED),
  getProjectFolders: invoke(C.projectFolders.GET),
  createProjectFolder: invoke(C.projectFolders.CREATE),
  updateProjectFolder: invoke(C.projectFolders.UPDATE),
  deleteProjectFolder: invoke(C.projectFolders.DELETE),
  onProjectFoldersChanged: listener(C.projectFolders.CHANGED),

  getEntityFolders: invoke(C.entityFolders.GET),
  createEntityFolder: invoke(C.entityFolders.CREATE),
  updateEntityFolder: invoke(C.entityFolders.UPDATE),
  deleteEntityFolder: invoke(C.entityFolders.DELETE),
  setEntityFolderMember: invoke(C.entityFolders.SET_MEMBER),
  onEntityFoldersChanged: listener(C.entityFolders.CHANGED),
} satisfies ChannelMap;
