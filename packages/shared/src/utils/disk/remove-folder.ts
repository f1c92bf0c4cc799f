import { accessSync, constants, existsSync, lstatSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { EngineError, reasonOf, say } from '../../i18n/say.ts';
import { createPauses } from '../pauses.ts';
import { noteRemoved } from './file-changes.ts';
import { namesIn } from './names-in.ts';
import { finishBeforeEnd } from './unfinished-work.ts';
import { describeAway, isWorkspaceAway } from './workspace-presence.ts';

/** Windows keeps a folder for a moment while one of its files is still open. */
const REMOVAL = { recursive: true, force: true, maxRetries: 5, retryDelay: 20 };

export interface Removal {
  /** Of the workspace. */
  root: string;
  folder: string;
  /** It goes last, so that what could not be deleted is still there to be seen and deleted again. */
  mainFile: string;
  /** Tells what else goes. The rest stays, and the folder with it. */
  isPart?: (name: string) => boolean;
}

/** Removes the folder of a session, skill or the like from a workspace, or throws with the folder and the reason. */
export function removeWorkspaceFolder(removal: Removal): void {
  Array.from(removeInSteps(removal));
}

/** The same where there may be thousands of files: other work gets its turn between them. */
export function removeLargeWorkspaceFolder(removal: Removal): Promise<void> {
  const remove = async () => {
    const pause = createPauses();
    for (const _removed of removeInSteps(removal)) await pause();
  };
  return finishBeforeEnd(remove());
}

function* removeInSteps({ root, folder, mainFile, isPart = () => true }: Removal): Generator<string> {
  try {
    // With its drive away the folder only seems to be gone.
    if (!existsSync(root) || isWorkspaceAway(root)) throw new EngineError(describeAway(root));
    const stats = lstatSync(folder, { throwIfNoEntry: false });
    // What a clean-up of the repository has just taken must not come back either.
    if (!stats) return noteRemoved(folder);
    accessSync(dirname(folder), constants.W_OK);
    // Of a link only the link goes.
    // Another process may be removing the same, and then there are none.
    const names = stats.isDirectory() ? namesIn(folder) : [];
    const parts = names.filter((name) => name !== mainFile && isPart(name));
    for (const name of parts) yield* removeAll(join(folder, name));
    if (names.every((name) => name === mainFile || parts.includes(name))) rmSync(folder, REMOVAL);
    else rmSync(join(folder, mainFile), REMOVAL);
    noteRemoved(folder);
  } catch (cause) {
    throw new EngineError(say('engine.folder.notDeleted', { path: folder, reason: reasonOf(cause) }), { cause });
  }
}

function* removeAll(path: string): Generator<string> {
  const isFolder = lstatSync(path, { throwIfNoEntry: false })?.isDirectory();
  if (isFolder) for (const name of namesIn(path)) yield* removeAll(join(path, name));
  rmSync(path, REMOVAL);
  yield path;
}
