import { existsSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { onHistoryAppended } from '@velto/shared/automations/history/store';
import { getColorTheme } from '@velto/shared/config/settings';
import { loadAppTheme } from '@velto/shared/config/themes/theme-files';
import { validateStatuses } from '@velto/shared/config/validators/statuses';
import { ConfigWatcher, type ConfigWatcherCallbacks } from '@velto/shared/config/watcher/config-watcher';
import { notify } from '@velto/shared/config/watcher/notify';
import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import { loadEntityFolders, loadWorkspaceFolders, loadWorkspaceProjectFolders } from '@velto/shared/folders/storage';
import { isEntityFolderKind } from '@velto/shared/folders/types';
import { loadWorkspaceProjects } from '@velto/shared/projects/storage';
import { getStoredStatus } from '@velto/shared/sessions/format/header';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import { onSessionMetadataSaved } from '@velto/shared/sessions/storage';
import { fieldsWith, type SessionFields, type SessionHeader } from '@velto/shared/sessions/types';
import { loadAllSkills } from '@velto/shared/skills/storage';
import { sourcesForWindows } from '@velto/shared/sources/inline-secrets';
import { loadWorkspaceSources } from '@velto/shared/sources/storage';
import { listStatuses, STATUS_CONFIG_FILE, validateSessionStatus } from '@velto/shared/statuses/store';
import { placeOf } from '@velto/shared/workspaces/places';
import type { SessionParts } from '../agents/session-parts.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import type { SessionLifecycle } from './lifecycle.ts';

type Engine = SessionParts & { lifecycle: SessionLifecycle };
type Changes = Partial<SessionFields>;

/** What a live session may do and what its user has read is decided here, not in its file. */
const OWN_FIELDS = ['permissionMode', 'hasUnread', 'lastReadMessageId'] as const satisfies readonly (keyof Changes)[];

/** What others may change in a session that nobody has opened here, and what stands in memory as it does in the file. */
const LISTED_FIELDS = fieldsWith('changedBy').filter((field) => !['workingDirectory', 'thinkingLevel'].includes(field));

/** An automation can run with every tool call, and each push has the windows read its history again. */
const HISTORY_PUSH_DELAY_MS = 1000;

/** An absent flag is off, and absent labels are none. */
const isSameValue = (one: unknown, other: unknown) => isDeepStrictEqual(valueOf(one), valueOf(other));
const valueOf = (value: unknown) => (Array.isArray(value) && !value.length ? undefined : value || undefined);

/** Each push reads and sends a whole list: the many files of an import, or of a copied folder, need one. */
function asOne(tell: () => void): () => void {
  let isWaiting = false;
  return () => {
    if (isWaiting) return;
    isWaiting = true;
    setImmediate(() => {
      isWaiting = false;
      notify(tell);
    });
  };
}

/** Follows what other windows, programs and the user change in the files of the workspaces. */
export class WorkspaceWatch {
  readonly #engine: Engine;
  readonly #watchers = new Map<string, ConfigWatcher>();
  /** Whose watcher tells of the application's files. */
  #firstRoot = '';
  /** By folder; one that was taken off the list and added again has a new id. */
  readonly #workspaceIds = new Map<string, string>();
  readonly #stopListening: () => void;
  readonly #stopFollowingHistory = onHistoryAppended((root) => this.#historyGrew(root));
  readonly #historyPushes = new Map<string, NodeJS.Timeout>();

  constructor(engine: Engine) {
    this.#engine = engine;
    this.#stopListening = onSessionMetadataSaved((root, sessionId, changes) => {
      const session = engine.sessions.get(sessionId);
      if (session?.workspace.rootPath === root) this.#applyOutsideChanges(session, changes);
    });
  }

  /** Starts to watch a workspace; does nothing when it is watched already. */
  setup(rootPath: string, workspaceId: string): void {
    this.#workspaceIds.set(rootPath, workspaceId);
    if (this.#watchers.has(rootPath)) return;
    // Every watcher follows the files of the application; the windows need to hear of a change once.
    const isFirst = !this.#watchers.has(this.#firstRoot);
    const watcher = new ConfigWatcher(rootPath, {
      ...this.#workspaceCallbacks(rootPath),
      ...(isFirst && this.#applicationCallbacks()),
    });
    try {
      watcher.start();
      this.#watchers.set(rootPath, watcher);
      if (isFirst) this.#firstRoot = rootPath;
    } catch (error) {
      // Its drive may be away; the next window that opens the workspace tries again.
      watcher.stop();
      sessionLogger().error(`Failed to watch workspace ${workspaceId}:`, error);
    }
  }

  stop(rootPath: string): void {
    this.#watchers.get(rootPath)?.stop();
    this.#watchers.delete(rootPath);
  }

  dispose(): void {
    this.#stopListening();
    this.#stopFollowingHistory();
    for (const timer of this.#historyPushes.values()) clearTimeout(timer);
    for (const watcher of this.#watchers.values()) watcher.stop();
    this.#watchers.clear();
  }

  /** Tells the workspace's watcher of our own change, which file systems may report late or not at all. */
  sessionFileChanged(session: ManagedSession): void {
    // Not left to the watcher: while it waits for quiet, the change can be undone or taken for the session's start.
    this.#engine.automations.sessionChanged(session);
    this.notifyFileChange(session.workspace.rootPath, `sessions/${session.id}/session.jsonl`);
  }

  notifyFileChange(rootPath: string, relativePath: string): void {
    this.#watchers.get(rootPath)?.notifyFileChange(relativePath);
  }

  broadcastLlmConnectionsChanged(): void {
    this.#tell('llmConnections:changed', null);
  }

  #tell<Channel extends BroadcastChannel>(
    channel: Channel,
    workspaceId: string | null,
    ...args: BroadcastEventMap[Channel]
  ): void {
    this.#engine.events.push(channel, workspaceId, ...args);
  }

  #historyGrew(rootPath: string): void {
    const workspaceId = this.#workspaceIds.get(rootPath);
    if (!workspaceId || this.#historyPushes.has(rootPath)) return;
    const push = () => {
      this.#historyPushes.delete(rootPath);
      this.#tell('automations:changed', workspaceId);
    };
    this.#historyPushes.set(rootPath, setTimeout(push, HISTORY_PUSH_DELAY_MS).unref());
  }

  #applicationCallbacks(): ConfigWatcherCallbacks {
    return {
      onLlmConnectionsChange: () => this.broadcastLlmConnectionsChanged(),
      onAppThemeChange: (theme) => this.#tell('theme:appChanged', null, theme),
      // Windows load the preset that they show again.
      onPresetThemeChange: () => this.#tell('theme:appChanged', null, loadAppTheme()),
      onConfigChange: () => this.#tell('theme:preferencesChanged', null, { colorTheme: getColorTheme() }),
      onPreferencesChange: () => this.#tell('preferences:changed', null),
      onDefaultPermissionsChange: () => this.#tell('permissions:defaultsChanged', null),
    };
  }

  #workspaceCallbacks(rootPath: string): ConfigWatcherCallbacks {
    const workspaceId = () => this.#workspaceIds.get(rootPath) as string;
    const tellStatuses = () => this.#tell('statuses:changed', workspaceId(), workspaceId());
    const tellSources = asOne(() => {
      const sources = sourcesForWindows(loadWorkspaceSources(rootPath));
      this.#tell('sources:changed', workspaceId(), workspaceId(), sources);
      void this.#engine.sources.reloadWorkspace(rootPath);
    });
    const tellSkills = asOne(() => this.#tell('skills:changed', workspaceId(), workspaceId(), loadAllSkills(rootPath)));
    return {
      onSourcesListChange: tellSources,
      onSourceChange: tellSources,
      // An open page of the source shows its rules, and what they let its tools do.
      onSourcePermissionsChange: tellSources,
      // Windows load the workspace's own rules anew whenever those of the application may have changed.
      onWorkspacePermissionsChange: () => this.#tell('permissions:defaultsChanged', workspaceId()),
      onValidationError: (file) => (file.startsWith('sources/') ? tellSources() : undefined),
      onSkillsListChange: tellSkills,
      onSkillChange: tellSkills,
      onFlowsChange: () => this.#tell('flows:changed', workspaceId(), workspaceId()),
      onColleaguesChange: () => this.#tell('colleagues:changed', workspaceId(), workspaceId()),
      onProjectsChange: () =>
        this.#tell('projects:changed', workspaceId(), workspaceId(), loadWorkspaceProjects(rootPath)),
      onStatusConfigChange: () => {
        tellStatuses();
        this.#leaveRemovedStatuses(rootPath);
      },
      onStatusIconChange: tellStatuses,
      onLabelConfigChange: () => {
        this.#tell('labels:changed', workspaceId(), workspaceId());
        this.#engine.automations.labelsChanged(rootPath);
      },
      // Windows load their views together with the labels.
      onViewsChange: () => this.#tell('labels:changed', workspaceId(), workspaceId()),
      onFoldersChange: (list) => this.#tellFolders(rootPath, workspaceId(), list),
      onAutomationsConfigChange: () => {
        this.#engine.automations.reload(rootPath);
        this.#tell('automations:changed', workspaceId());
      },
      onSessionMetadataChange: (sessionId, header) => this.#headerChanged(rootPath, sessionId, header),
      onSessionGone: (sessionId) => {
        const session = this.#engine.sessions.get(sessionId);
        if (session?.workspace.rootPath === rootPath) void this.#engine.lifecycle.leaveToOthers(session);
      },
    };
  }

  #tellFolders(rootPath: string, workspaceId: string, list: string): void {
    const kind = list.replace(/-folders$/, '');
    if (list === 'folders') this.#tell('folders:changed', workspaceId, workspaceId, loadWorkspaceFolders(rootPath));
    else if (kind === 'project')
      this.#tell('projectFolders:changed', workspaceId, workspaceId, loadWorkspaceProjectFolders(rootPath));
    else if (isEntityFolderKind(kind))
      this.#tell('entityFolders:changed', workspaceId, workspaceId, kind, loadEntityFolders(rootPath, kind));
  }

  /** A chat whose status was taken out of the file would be under none until the next start lists it as "todo". */
  #leaveRemovedStatuses(rootPath: string): void {
    // A file with a slip, or on a drive that is away, reads as the built-in statuses. The chats must not lose their own.
    if (!existsSync(placeOf(rootPath, STATUS_CONFIG_FILE)) || !validateStatuses(rootPath).valid) return;
    const known = new Set(listStatuses(rootPath).map(({ id }) => id));
    for (const session of this.#engine.sessions.values()) {
      if (session.workspace.rootPath !== rootPath || known.has(session.sessionStatus || 'todo')) continue;
      this.#applyOutsideChanges(session, { sessionStatus: 'todo' });
    }
  }

  #headerChanged(rootPath: string, sessionId: string, header: SessionHeader): void {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) {
      const place = { id: this.#workspaceIds.get(rootPath) as string, rootPath };
      return this.#engine.lifecycle.takeFromElsewhere(place, { ...header, id: sessionId });
    }
    if (session.workspace.rootPath !== rootPath) return;
    this.#engine.automations.sessionChanged(session);
    // The queue knows which of the differences are our own changes that wait to be written.
    if (session.messagesLoaded || sessionPersistenceQueue.getLastWrittenSignature(sessionId) !== undefined) {
      sessionPersistenceQueue.noteLoaded(rootPath, sessionId, header);
    }
    if (session.messagesLoaded) return this.#takeMessages(session);
    if (sessionPersistenceQueue.isBusy(rootPath, sessionId)) return;
    // The file keeps a status that its workspace has lost, where the list shows "todo".
    const own = getStoredStatus(header);
    const listed = validateSessionStatus(rootPath, own);
    const isKnown = [own, listed].includes(session.sessionStatus || 'todo');
    const stored = { ...header, sessionStatus: isKnown ? session.sessionStatus : listed };
    const changed = LISTED_FIELDS.filter((field) => !isSameValue(session[field], stored[field]));
    this.#applyOutsideChanges(session, Object.fromEntries(changed.map((field) => [field, stored[field]])));
  }

  /** What was said on another computer. To windows the session is new again, so that they read all of it. */
  #takeMessages(session: ManagedSession): void {
    const { messages } = session;
    this.#engine.history.ensureLoaded(session);
    if (session.messages !== messages) this.#engine.events.emit(session, 'session_created', {});
  }

  /** Takes over what someone else changed in a session's file; the next save would otherwise undo it. */
  #applyOutsideChanges(session: ManagedSession, given: Changes): void {
    const changes = { ...given };
    for (const field of OWN_FIELDS) delete changes[field];
    if (Object.keys(changes).length === 0) return;
    // The writer may have been an agent, on another computer that has the folder too.
    const words = this.#engine.properties.agentWordsWith(session, changes, session.permissionMode ?? 'ask');
    Object.assign(session, changes, words);
    this.#engine.automations.sessionChanged(session);
    // The next message goes by some of these, so the windows must not go on showing the old ones.
    const told = fieldsWith('changedBy').filter((field) => field in changes);
    this.#engine.properties.tell(session, told);
    sessionLogger().info(`Session ${session.id} was changed from outside: ${Object.keys(changes).join(', ')}`);
  }
}
