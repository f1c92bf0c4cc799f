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
  // A power cut can leave an empty file, and the library would begin another conversation there without a word.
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
 * What a full drive refuses is written with the next entry that it takes, and a part of it leaves the file again. The
 * library would forget an answer that the user has seen, go on in the same line, of which nothing could be read later,
 * and never take up a new file that is there already.
 */
function writeWhenPossible(conversation: SessionManager): SessionManager {
  const persist = conversation._persist.bind(conversation);
  const waiting: Parameters<typeof persist>[0][] = [];
  conversation._persist = (entry) => {
    waiting.push(entry);
    const file = conversation.getSessionFile()!;
    while (waiting.length > 0) {
      const before = statSync(file, { throwIfNoEntry: false });
      try {
        persist(waiting[0]!);
      } catch (error) {
        if (before) truncateSync(file, before.size);
        else rmSync(file, { force: true });
        console.error('The conversation could not be written, and waits for the next entry:', error);
        return;
      }
      // A new file begins with all that the library knows.
      waiting.splice(0, before ? 1 : waiting.length);
    }
  };
  return conversation;
}

/** The session's own conversation, a fork of its parent's, or a new one. */
export const openConversation = (init: PiInit): SessionManager =>
  init.sessionPath ? writeWhenPossible(findConversation(init, init.sessionPath)) : SessionManager.inMemory(init.cwd);

function findConversation(init: PiInit, sessionPath: string): SessionManager {
  const { cwd, sdkSessionId, branchFromSessionPath: parentPath, branchFromSdkSessionId: parentId } = init;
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
