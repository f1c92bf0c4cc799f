import { existsSync } from 'node:fs';
import { GROUP_SESSION_FIELDS, withFieldsOf, type AirBlock, type AirCanvas } from '@velto/shared/air/spec';
import { say, tell } from '@velto/shared/i18n/say';
import { getSessionFilePath } from '@velto/shared/sessions/paths';
import { compact } from '@velto/shared/utils/compact';
import type { AirHost, Place } from './host.ts';

/**
 * Whether the chat is this workspace's. A canvas that came with a copy of the folder, or by git, names chats of the
 * original: asked there, their agents would work on its files. What another process has begun is only on the disk.
 */
export function isOwnChat(host: AirHost, { workspace }: Place, sessionId: string): boolean {
  const owner = host.getSessionWorkspace(sessionId);
  return owner ? owner.id === workspace.id : existsSync(getSessionFilePath(workspace.rootPath, sessionId));
}

/** The block without what stayed behind. It is no answer to build on, and its next run begins a new chat. */
export function leftBehind(block: AirBlock): AirBlock {
  const { sessionId: _, ...rest } = block;
  return rest.status === 'done' ? { ...rest, status: 'error', ...tell({ error: say('engine.air.leftBehind') }) } : rest;
}

export function withOwnChats(canvas: AirCanvas, isOwn: (sessionId: string) => boolean): AirCanvas {
  const isForeign = ({ sessionId }: { sessionId?: string }) => sessionId !== undefined && !isOwn(sessionId);
  const { blocks, groups } = canvas;
  if (![...blocks, ...(groups ?? [])].some(isForeign)) return canvas;
  return compact({
    ...canvas,
    blocks: blocks.map((block) => (isForeign(block) ? leftBehind(block) : block)),
    groups: groups?.map((group) => (isForeign(group) ? withFieldsOf(group, {}, GROUP_SESSION_FIELDS) : group)),
  });
}
