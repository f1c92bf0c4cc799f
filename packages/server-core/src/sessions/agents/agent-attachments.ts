import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import { readFileAttachment } from '@velto/shared/utils/disk/files';
import { getWorkspaceAllowedDirs, validateFilePath } from '../../domain/index.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** Reads files that an agent names for another session; what it may not read is left out. */
export async function readAgentAttachments(
  session: ManagedSession,
  requested: { path: string; name?: string }[] = [],
  caller: string,
  extraFolders: string[] = [],
): Promise<AgentAttachment[] | undefined> {
  const allowed = [...getWorkspaceAllowedDirs(session.workspace.id), ...extraFolders];
  const files: AgentAttachment[] = [];
  for (const { path, name } of requested) {
    try {
      const file = readFileAttachment(await validateFilePath(path, allowed));
      if (file) files.push({ ...file, name: name ?? file.name });
      else sessionLogger().warn(`${caller}: attachment not found: ${path}`);
    } catch (error) {
      sessionLogger().warn(`${caller}: blocked attachment path ${path}:`, error);
    }
  }
  return files.length ? files : undefined;
}
