import { getWorkspaceDataPath } from '@velto/shared/config/paths';
import type { Workspace } from '@velto/shared/config/types';
import { followFileChanges } from '@velto/shared/utils/disk/file-changes';
import { KeptFiles } from '@velto/shared/workspaces/kept/kept-files';
import { sessionLogger } from '../runtime-hooks.ts';

const LOOK_EVERY_MS = 5000;
/** There can be thousands of chats, and the window is starting. */
const FOLLOW_AFTER_MS = 15_000;
/** What others delete or replace must not come back for long. */
const FOLLOW_EVERY_MS = 600_000;

/** Gives the workspaces that lie in repositories back what a clean-up takes from them. */
export class Safekeeping {
  /** By the workspace's id. */
  readonly #kept = new Map<string, KeptFiles>();
  readonly #stopFollowing = followFileChanges({
    onSaved: (path) => this.#each((kept) => kept.noteSaved(path)),
    onRemoved: (path) => this.#each((kept) => kept.noteRemoved(path)),
  });
  #timer: NodeJS.Timeout | undefined;
  #followTimer: NodeJS.Timeout | undefined;

  #each(tell: (kept: KeptFiles) => void): void {
    for (const kept of this.#kept.values()) tell(kept);
  }

  /** Before anything is read of them. */
  async open(workspaces: readonly Workspace[]): Promise<void> {
    for (const { id, rootPath, remoteServer } of workspaces) {
      if (remoteServer) continue;
      const kept = new KeptFiles(rootPath, getWorkspaceDataPath(id));
      this.#kept.set(id, kept);
      await this.#try(kept.bringBack());
    }
    this.followSoon();
    this.#timer ??= setTimeout(() => void this.#look(), LOOK_EVERY_MS).unref();
  }

  /** Somebody else has deleted a chat, unless it was the first to go in a clean-up. */
  followSoon = (): void => this.#followIn(FOLLOW_AFTER_MS);

  #followIn(delay: number): void {
    clearTimeout(this.#followTimer);
    const follow = async () => {
      await this.followAll();
      if (this.#kept.size > 0) this.#followIn(FOLLOW_EVERY_MS);
    };
    this.#followTimer = setTimeout(() => void follow(), delay).unref();
  }

  /** Others may have changed anything since the last time. */
  async followAll(): Promise<void> {
    for (const kept of this.#kept.values()) await this.#try(kept.followAll());
  }

  /** Nobody else tells of a clean-up where no chat was, or of a new clone. */
  async #look(): Promise<void> {
    for (const kept of this.#kept.values()) await this.#try(kept.bringBack());
    this.#timer?.refresh();
  }

  #try = (work: Promise<void>): Promise<void> =>
    work.catch((error: unknown) => sessionLogger().warn('A workspace is not safe from clean-ups:', error));

  isEmptied = (workspaceId: string): boolean => this.#kept.get(workspaceId)?.isEmptied ?? false;

  /** For who needs a file of the workspace now. Undefined where nothing is missing. */
  bringBack(workspaceId: string): Promise<void> | undefined {
    const kept = this.#kept.get(workspaceId);
    return kept?.isEmptied ? this.#try(kept.bringBack()) : undefined;
  }

  async forget(workspaceId: string): Promise<void> {
    const kept = this.#kept.get(workspaceId);
    this.#kept.delete(workspaceId);
    if (kept) await this.#try(kept.remove());
  }

  dispose(): void {
    this.#stopFollowing();
    for (const timer of [this.#timer, this.#followTimer]) clearTimeout(timer);
    this.#timer = undefined;
    this.#each((kept) => kept.dispose());
    this.#kept.clear();
  }
}
