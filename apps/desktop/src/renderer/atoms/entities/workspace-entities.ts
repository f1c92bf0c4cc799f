/*
 * Defines how the lists of a workspace are loaded and which push refreshes them, and gives the
 * window's own workspace a short way to their items. Each family pairs a request with a
 * subscription and leaves caching, order and errors to the entity list. Some pushes bring the new
 * list along and are shown as they come; others bring only the workspace's id, which makes the
 * list load again.
 */
import type { EntityFolderKind, LoadedEntityFolder } from '@velto/shared/folders/types';
import { shortenLabelNames } from '@velto/shared/labels/tree';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { atom } from 'jotai';
import { desktopApi } from '../../lib/desktop-api.ts';
import { entityListFamily, type EntityListFamily } from './entity-list.ts';
import { windowWorkspaceIdAtom } from '../sessions/sessions.ts';

export const labelLists = entityListFamily({
  name: 'labels',
  // For display alone: no window writes a label's name.
  load: async (id) => shortenLabelNames(await desktopApi().listLabels(id)),
  // Passes on the id alone, so that the labels are loaded again and their names go through the
  // shortening above; a pushed list would be stored without it.
  listen: (onChange) => desktopApi().onLabelsChanged((id) => onChange(id)),
});

export const statusLists = entityListFamily({
  name: 'statuses',
  load: (id) => desktopApi().listStatuses(id),
  listen: (onChange) => desktopApi().onStatusesChanged((id) => onChange(id)),
});

/** Saved views are announced by the push of the labels. */
export const viewLists = entityListFamily({
  name: 'views',
  load: (id) => desktopApi().listViews(id),
  listen: (onChange) => desktopApi().onLabelsChanged((id) => onChange(id)),
});

export const projectLists = entityListFamily({
  name: 'projects',
  load: (id) => desktopApi().getProjects(id),
  // The callback goes in whole: a list that comes with the push replaces the items without a
  // request.
  listen: (onChange) => desktopApi().onProjectsChanged(onChange),
});

export const folderLists = entityListFamily({
  name: 'folders',
  load: (id) => desktopApi().getFolders(id),
  listen: (onChange) => desktopApi().onFoldersChanged(onChange),
});

export const projectFolderLists = entityListFamily({
  name: 'project folders',
  load: (id) => desktopApi().getProjectFolders(id),
  listen: (onChange) => desktopApi().onProjectFoldersChanged(onChange),
});

const folderListsOf = (kind: EntityFolderKind) =>
  entityListFamily<LoadedEntityFolder>({
    name: `${kind} folders`,
    load: (id) => desktopApi().getEntityFolders(id, kind),
    // One push serves the folders of all kinds. Without the check on the kind, a change to the
    // skill folders would put them in the source list as well.
    listen: (onChange) =>
      desktopApi().onEntityFoldersChanged((id, changedKind, folders) => {
        if (changedKind === kind) onChange(id, folders);
      }),
  });

export const entityFolderLists = {
  source: folderListsOf('source'),
  skill: folderListsOf('skill'),
  automation: folderListsOf('automation'),
  flow: folderListsOf('flow'),
};

export const skillLists = entityListFamily({
  name: 'skills',
  load: (id) => desktopApi().getSkills(id),
  listen: (onChange) => desktopApi().onSkillsChanged(onChange),
});

export const sourceLists = entityListFamily({
  name: 'sources',
  // Where the server does not offer the channel, the list is empty and carries no error.
  load: async (id) => (desktopApi().isChannelAvailable(RPC_CHANNELS.sources.GET) ? desktopApi().getSources(id) : []),
  listen: (onChange) => desktopApi().onSourcesChanged(onChange),
});

export const colleagueLists = entityListFamily({
  name: 'colleagues',
  load: async (id) =>
    desktopApi().isChannelAvailable(RPC_CHANNELS.colleagues.LIST) ? desktopApi().listColleagues(id) : [],
  listen: (onChange) => desktopApi().onColleaguesChanged((id) => onChange(id)),
});

/**
 * Follows the window to another workspace, since the id is read inside the atom. Only the items
 * come through: whoever must tell an empty list from one that is loading or has failed reads the
 * family itself. While a reload runs the items stay the same array, so readers are not disturbed.
 */
const ofWindowWorkspace = <Entity>(lists: EntityListFamily<Entity>) =>
  atom((get) => get(lists(get(windowWorkspaceIdAtom))).items);

export const labelsAtom = ofWindowWorkspace(labelLists);
export const statusesAtom = ofWindowWorkspace(statusLists);
export const viewsAtom = ofWindowWorkspace(viewLists);
export const projectsAtom = ofWindowWorkspace(projectLists);
export const foldersAtom = ofWindowWorkspace(folderLists);
export const skillsAtom = ofWindowWorkspace(skillLists);
export const sourcesAtom = ofWindowWorkspace(sourceLists);
export const colleaguesAtom = ofWindowWorkspace(colleagueLists);
