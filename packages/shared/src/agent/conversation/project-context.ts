/*
 * Collects what a prompt says about the project of a session: its name and texts, its assets and
 * its memory, with the paths of both. Everything is read anew at each call, and the result is null
 * when there is no project to tell of.
 */
import {
  getProjectAssetsPath,
  getProjectMemoryPath,
  listProjectAssets,
  loadProjectById,
  loadProjectMemory,
} from '../../projects/storage.ts';
import type { ProjectPromptContext } from '../../prompts/system.ts';
import { debug } from '../../utils/debug.ts';

/** The project that a session is bound to. Never fails: no turn is held up by it. */
export function resolveProjectContext(root: string, projectId: string | undefined): ProjectPromptContext | null {
  if (!projectId) return null;
  try {
    const project = loadProjectById(root, projectId);
    if (!project) return null;
    // The id only finds the project; memory and assets are then looked up by its slug. Empty texts
    // are left out of the result altogether.
    const { slug, name, description, details } = project.config;
    const memoryContent = loadProjectMemory(root, slug);
    return {
      name,
      ...(description ? { description } : {}),
      ...(details ? { details } : {}),
      assetsPath: getProjectAssetsPath(root, slug),
      assets: listProjectAssets(root, slug).map(({ filename, mimeType, sizeBytes }) => ({
        filename,
        mimeType,
        sizeBytes,
      })),
      memoryPath: getProjectMemoryPath(root, slug),
      ...(memoryContent ? { memoryContent } : {}),
    };
  } catch (error) {
    // One failure in any of the reads drops the whole context, not just the part concerned.
    debug(`[resolveProjectContext] Failed to load project ${projectId}:`, error);
    return null;
  }
}
