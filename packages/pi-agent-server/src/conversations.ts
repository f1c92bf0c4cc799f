import { existsSync, mkdirSync, readdirSync, rmSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { SessionManager } from '@earendil-works/pi-coding-agent';
import type { PiInit } from '@velto/shared/agent/pi/protocol';
import { messageOf } from '@velto/shared/utils/message-of';

/** The host answers this by telling a new conversation what was said. */
export class ConversationLostError extends Error {}

const folderOf = (sessionPath: string) => join(sessionPath, 'pi');

function findFile(sessionPath: string, id: string): string {
  const folder = folderOf(sessionPath);
  const name = existsSync(folder) && readdirSync(folder).find((file) => file.endsWith(`_${id}.jsonl`));
  if (!name) throw new Error(`The conversation ${id} is not on this machine.`);
  const file = join(folder, name);
  // A power cut can leave it so, and the library would begin another conversation there without a word.
  if (statSync(file).size === 0) throw new Error(`The conversation ${id} is empty.`);
  return file;
}

function fork(parentFile: string, folder: string, { cwd, branchFromSdkTurnId }: PiInit): SessionManager {
  if (!branchFromSdkTurnId) return SessionManager.forkFrom(parentFile, cwd, folder);
  const conversation = SessionManager.open(parentFile, folder, cwd);
  conversation.createBranchedSession(branchFromSdkTurnId);
  return conversation;
}

/**
 * What a full drive has cut off leaves the file again. The library would go on behind it in the same line, of which
 * nothing could be read later, and would not take up a new file that is there already.
 */
function keepLinesWhole(conversation: SessionManager): SessionManager {
  const persist = conversation._persist.bind(conversation);
  conversation._persist = (entry) => {
    const file = conversation.getSessionFile();
    const before = file && statSync(file, { throwIfNoEntry: false });
    try {
      persist(entry);
    } catch (error) {
      if (before) truncateSync(file, before.size);
      else if (file) rmSync(file, { force: true });
      throw error;
    }
  };
  return conversation;
}

/** The session's own conversation, a fork of its parent's, or a new one. */
export const openConversation = (init: PiInit): SessionManager => keepLinesWhole(findConversation(init));

function findConversation(init: PiInit): SessionManager {
  const { cwd, sessionPath, sdkSessionId, branchFromSessionPath: parentPath, branchFromSdkSessionId: parentId } = init;
  if (!sessionPath) return SessionManager.inMemory(cwd);
  const folder = folderOf(sessionPath);
  mkdirSync(folder, { recursive: true });
  try {
    if (sdkSessionId) return SessionManager.open(findFile(sessionPath, sdkSessionId), folder, cwd);
    if (parentPath && parentId) return fork(findFile(parentPath, parentId), folder, init);
  } catch (error) {
    throw new ConversationLostError(messageOf(error));
  }
  return SessionManager.create(cwd, folder);
}
