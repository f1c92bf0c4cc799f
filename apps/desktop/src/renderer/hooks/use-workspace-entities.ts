/*
 * Gives components the lists of a workspace, such as labels, statuses or skills, under names of
 * their own. The hooks for single kinds go through useEntityList, which picks the atom for the
 * workspace and returns the items beside their loading state, error and a refresh. Labels and
 * views also derive something from their list, and memoise it.
 */
import type { EntityFolderKind } from '@velto/shared/folders/types';
import { flattenLabels } from '@velto/shared/labels/tree';
import { useAtom } from 'jotai';
import { useCallback, useMemo } from 'react';
import type { EntityListFamily } from '../atoms/entities/entity-list.ts';
import {
  entityFolderLists,
  folderLists,
  labelLists,
  projectFolderLists,
  projectLists,
  skillLists,
  sourceLists,
  statusLists,
  viewLists,
} from '../atoms/entities/workspace-entities.ts';
import { createViewEvaluator } from '../lib/sessions/session-filter.ts';

type WorkspaceId = string | null | undefined;

export function useEntityList<Entity>(lists: EntityListFamily<Entity>, workspaceId: WorkspaceId) {
  // Undefined and an empty id both become null, so the family is asked with one key for "no
  // workspace".
  const [{ items, isLoading, error }, update] = useAtom(lists(workspaceId || null));
  // Takes no arguments, so an event passed by a click handler doesn't reach the atom's setter.
  const refresh = useCallback(() => update(), [update]);
  return [items, { isLoading, error, refresh }] as const;
}

export function useLabels(workspaceId: WorkspaceId) {
  const [labels, state] = useEntityList(labelLists, workspaceId);
  // Flattened again only when the list itself is another array, not when just the loading state
  // changes.
  const flatLabels = useMemo(() => flattenLabels(labels), [labels]);
  return { labels, flatLabels, ...state };
}

export function useStatuses(workspaceId: WorkspaceId) {
  const [statuses, state] = useEntityList(statusLists, workspaceId);
  return { statuses, ...state };
}

export function useViews(workspaceId: WorkspaceId) {
  const [viewConfigs, state] = useEntityList(viewLists, workspaceId);
  // The evaluator stays the same function while the configs do, so callers can name it as a
  // dependency.
  const evaluateSession = useMemo(() => createViewEvaluator(viewConfigs), [viewConfigs]);
  return { viewConfigs, evaluateSession, ...state };
}

export function useProjects(workspaceId: WorkspaceId) {
  const [projects, state] = useEntityList(projectLists, workspaceId);
  return { projects, ...state };
}

export function useFolders(workspaceId: WorkspaceId) {
  const [folders, state] = useEntityList(folderLists, workspaceId);
  return { folders, ...state };
}

export function useProjectFolders(workspaceId: WorkspaceId) {
  const [projectFolders, state] = useEntityList(projectFolderLists, workspaceId);
  return { projectFolders, ...state };
}

/**
 * `kind` only picks the atom family; the hooks called stay the same, so it may change between
 * renders.
 */
export function useEntityFolders(workspaceId: WorkspaceId, kind: EntityFolderKind) {
  const [entityFolders, state] = useEntityList(entityFolderLists[kind], workspaceId);
  return { entityFolders, ...state };
}

export function useSkills(workspaceId: WorkspaceId) {
  const [skills, state] = useEntityList(skillLists, workspaceId);
  return { skills, ...state };
}

export function useSources(workspaceId: WorkspaceId) {
  const [sources, state] = useEntityList(sourceLists, workspaceId);
  return { sources, ...state };
}
