/*
 * Follows one workspace folder, joins the shared watch of the application's files, and reports
 * both through one record of callbacks. Paths come from the tree watch, from repeated looks at a
 * network drive or from notifyFileChange. A path that can be classified is debounced by kind and
 * name and then goes to the handler of its kind, which reads what it needs anew and notifies.
 * Sources and skills that come or go are handled by an EntityFolder for each of the two. Changes
 * are taken only between start and stop, and stop drops work that is still waiting.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { permissionsConfigCache } from '../../permissions/rules/permissions-config.ts';
import { readSessionHeader } from '../../sessions/format/jsonl.ts';
import {
  downloadSkillIcon,
  invalidateSkillsCache,
  loadAllSkills,
  loadSkill,
  skillNeedsIconDownload,
} from '../../skills/storage.ts';
import type { LoadedSkill } from '../../skills/types.ts';
import {
  downloadSourceIcon,
  getSourcePath,
  loadSource,
  loadSourceGuide,
  loadWorkspaceSources,
  sourceNeedsIconDownload,
} from '../../sources/storage.ts';
import type { LoadedSource } from '../../sources/types.ts';
import { downloadStatusIcon, statusNeedsIconDownload } from '../../statuses/icons.ts';
import { loadStatusConfig } from '../../statuses/store.ts';
import { debug } from '../../utils/debug.ts';
import { expandPath } from '../../utils/paths.ts';
import { perf } from '../../utils/perf.ts';
import { hideFromGit } from '../../workspaces/git-ignore.ts';
import { noteConflictCopies } from '../../workspaces/conflict-copies.ts';
import { listRecords } from '../../workspaces/records.ts';
import {
  getWorkspacePath,
  getWorkspaceSessionsPath,
  getWorkspaceSkillsPath,
  getWorkspaceSourcesPath,
} from '../../workspaces/paths.ts';
import { usualPathOf } from '../../workspaces/places.ts';
import { validateSource } from '../validators/sources.ts';
import { appFiles } from './app-files.ts';
import type { ConfigWatcherCallbacks } from './callbacks.ts';
import { DEBOUNCE_MS, Debouncer } from './debouncer.ts';
import { EntityFolder } from './entity-folder.ts';
import { isOnNetwork, SeenSessions } from './network-drive.ts';
import { notify } from './notify.ts';
import { watchTree } from './tree-watch.ts';
import { classifyWorkspaceFile, KnownFiles, type WorkspaceFileKind } from './workspace-files.ts';

export type { ConfigWatcherCallbacks } from './callbacks.ts';

/** Windows reports one write of a session several times over a longer while. */
const SESSION_META_DEBOUNCE_MS = process.platform === 'win32' ? 300 : DEBOUNCE_MS;

/**
 * Counted from the end of one look to the beginning of the next.
 */
const LOOK_AGAIN_MS = 3000;
/** There can be thousands of folders to look into, and the window is starting. */
const CONFLICTS_AFTER_MS = 2000;

/** Workspace folder to the id of the watcher that last started on it. */
const activeWatchers = new Map<string, string>();

/** Tells what changes in the files that configure a workspace, and in those of the whole application. */
export class ConfigWatcher {
  readonly #workspaceId: string;
  readonly #workspaceDir: string;
  readonly #callbacks: ConfigWatcherCallbacks;
  readonly #debouncer = new Debouncer();
  readonly #sources: EntityFolder<LoadedSource>;
  readonly #skills: EntityFolder<LoadedSkill>;
  #closers: (() => void)[] = [];
  #isRunning = false;

  /** A text with a separator is the path of the workspace folder, any other the name of one in the default place. */
  constructor(workspaceIdOrPath: string, callbacks: ConfigWatcherCallbacks) {
    const isPath = /[\\/]/.test(workspaceIdOrPath);
    const root = isPath ? expandPath(workspaceIdOrPath) : getWorkspacePath(workspaceIdOrPath);
    // The path "/data/ws" gives "ws". A path that ends with a separator has an empty last part,
    // and then the whole text becomes the id.
    this.#workspaceId = workspaceIdOrPath.split(/[\\/]/).at(-1) || workspaceIdOrPath;
    this.#workspaceDir = root;
    this.#callbacks = callbacks;
    this.#sources = new EntityFolder({
      path: getWorkspaceSourcesPath(root),
      kind: 'sources',
      load: (slug) => loadSource(root, slug),
      list: () => loadWorkspaceSources(root),
      onChange: (slug, source) => notify(callbacks.onSourceChange, slug, source),
      onListChange: (sources) => notify(callbacks.onSourcesListChange, sources),
      onError: (error) => notify(callbacks.onError, 'sources/', error),
    });
    this.#skills = new EntityFolder({
      path: getWorkspaceSkillsPath(root),
      kind: 'skills',
      load: (slug) => loadSkill(root, slug),
      list: () => {
        // Without this the list could come from what was cached before the change.
        invalidateSkillsCache();
        return loadAllSkills(root);
      },
      onChange: (slug, skill) => notify(callbacks.onSkillChange, slug, skill),
      onListChange: (skills) => notify(callbacks.onSkillsListChange, skills),
      onError: (error) => notify(callbacks.onError, 'skills/', error),
    });
  }

  getWorkspaceSlug(): string {
    return this.#workspaceId;
  }

  start(): void {
    if (this.#isRunning) return;
    const span = perf.span('configWatcher.start', { workspaceId: this.#workspaceId });
    // Set before anything is watched, because notifyFileChange drops every path while it is false.
    // The workspace folder is then made before it is watched, and watched before sources and
    // skills are scanned, so that one added in between still raises an event.
    this.#isRunning = true;
    this.#claimFolder();
    mkdirSync(this.#workspaceDir, { recursive: true });
    span.mark('ensureDir');
    this.#hideFromGit();
    this.#closers.push(appFiles.subscribe(this.#callbacks));
    span.mark('watchGlobalConfigs');
    this.#watchWorkspace();
    span.mark('watchWorkspaceDir');
    this.#sources.scan();
    span.mark('scanSources');
    this.#skills.scan();
    span.mark('scanSkills');
    // Put off so that start need not wait for the source records to be listed. Like the search for
    // conflict copies, it is dropped if stop comes first.
    this.#debouncer.schedule('read-permissions', () => this.#readPermissions());
    this.#debouncer.schedule('conflict-copies', () => void noteConflictCopies(this.#workspaceDir), CONFLICTS_AFTER_MS);
    span.end();
  }

  stop(): void {
    if (!this.#isRunning) return;
    // Goes first: a look at a network drive that is still waiting for its sessions then neither
    // reports them nor starts its timer again.
    this.#isRunning = false;
    activeWatchers.delete(this.#workspaceDir);
    this.#debouncer.dispose();
    for (const close of this.#closers) close();
    this.#closers = [];
  }

  /** Takes a change that the caller made itself; systems report changes in new folders late or never. */
  notifyFileChange(relativePath: string): void {
    const file = this.#isRunning ? classifyWorkspaceFile(relativePath.replaceAll('\\', '/')) : undefined;
    if (!file) return;
    const delay = file.kind === 'session-meta' ? SESSION_META_DEBOUNCE_MS : DEBOUNCE_MS;
    // Repeated writes of one file share a key and merge, while other files keep their own. For
    // example "sources\linear\guide.md" becomes "sources/linear/guide.md" and then the key
    // "source-guide:linear", which does not hold up the config of the same source.
    this.#debouncer.schedule(`${file.kind}:${file.name}`, () => this.#handlers[file.kind](file.name), delay);
  }

  #readPermissions(): void {
    permissionsConfigCache.readAhead(this.#workspaceDir, listRecords(this.#workspaceDir, 'source'));
  }

  #hideFromGit(): void {
    // A failure is logged and does not keep the watcher from starting.
    try {
      hideFromGit(this.#workspaceDir);
    } catch (error) {
      debug('[ConfigWatcher] Git may see what agents read:', error);
    }
  }

  /**
   * A second watcher on the same folder is logged but not refused. Both go on reporting, and the
   * map then holds the id of the later one.
   */
  #claimFolder(): void {
    const owner = activeWatchers.get(this.#workspaceDir);
    if (owner !== undefined) {
      debug(
        `[ConfigWatcher] WARNING: duplicate watcher for ${this.#workspaceDir} (already owned by: ${owner}, new: ${this.#workspaceId})`,
      );
    }
    activeWatchers.set(this.#workspaceDir, this.#workspaceId);
  }

  #watchWorkspace(): void {
    try {
      const watch = watchTree(this.#workspaceDir, (path) => {
        // A named path is passed on directly if update finds that it changed; what findChanges
        // adds goes through the filter in #filesChanged. Without a path, everything is left to
        // findChanges. The callback uses files, which is declared further down, so watchTree must
        // not call it before that line has run.
        if (path && files.update(path)) this.notifyFileChange(path);
        this.#filesChanged(files.findChanges(path));
      });
      this.#closers.push(() => watch.dispose());
    } catch (error) {
      debug('[ConfigWatcher] Error watching workspace directory:', error);
    }
    // Only now: what changed between a look and the watch would go unseen.
    const files = new KnownFiles(this.#workspaceDir);
    // Reached even when the watch could not be opened, so a network drive is still followed by
    // looking at it.
    if (isOnNetwork(this.#workspaceDir)) this.#lookAgain(files);
  }

  #lookAgain(files: KnownFiles): void {
    const sessions = new SeenSessions(getWorkspaceSessionsPath(this.#workspaceDir));
    const look = async () => {
      this.#filesChanged(files.findChanges(''));
      for (const id of await sessions.findChanges()) this.notifyFileChange(`sessions/${id}/session.jsonl`);
      // The same timer is started again after a look has ended, so a slow drive never has two
      // looks running at once.
      if (this.#isRunning) timer.refresh();
    };
    // The unref call lets the process end although a look is still due.
    const timer = setTimeout(() => void look(), LOOK_AGAIN_MS).unref();
    this.#closers.push(() => clearTimeout(timer));
  }

  #filesChanged(paths: readonly string[]): void {
    for (const path of paths) {
      const [kind, slug = '', file] = usualPathOf(path).split('/');
      // While "github" is unknown, "sources/github" passes and leads to the scan of the folder,
      // but "sources/github/config.json" is held back, or the source would be reported twice. Its
      // permissions.json passes, since permissions have a callback of their own.
      const isNew =
        (kind === 'sources' && !this.#sources.knows(slug)) || (kind === 'skills' && !this.#skills.knows(slug));
      // A new source or skill is loaded whole when its folder is seen.
      if (!isNew || !file || file === 'permissions.json') this.notifyFileChange(path);
    }
  }

  /**
   * The Record type demands a handler for each kind of file. The field is set up before the body
   * of the constructor runs, so the callbacks and folders may be read only inside the functions,
   * not while the table is built.
   */
  readonly #handlers: Readonly<Record<WorkspaceFileKind, (name: string) => void>> = {
    'workspace-permissions': () => {
      // The old rules are dropped first, or reading ahead could find them still cached. Listeners
      // are told last, when the new ones have been asked for.
      permissionsConfigCache.invalidateWorkspace(this.#workspaceDir);
      this.#readPermissions();
      notify(this.#callbacks.onWorkspacePermissionsChange, this.#workspaceId);
    },
    'automations-config': () => notify(this.#callbacks.onAutomationsConfigChange, this.#workspaceId),
    flow: () => notify(this.#callbacks.onFlowsChange, this.#workspaceId),
    colleague: () => notify(this.#callbacks.onColleaguesChange, this.#workspaceId),
    project: () => notify(this.#callbacks.onProjectsChange, this.#workspaceId),
    'sources-dir': () => this.#sources.handleChange(),
    'source-config': (slug) => this.#handleSourceConfigChange(slug),
    'source-guide': (slug) => this.#handleSourceGuideChange(slug),
    'source-icon': (slug) => this.#tellSource(slug),
    'source-permissions': (slug) => {
      permissionsConfigCache.invalidateSource(this.#workspaceDir, slug);
      this.#readPermissions();
      notify(this.#callbacks.onSourcePermissionsChange, slug);
    },
    'skills-dir': () => this.#skills.handleChange(),
    skill: (slug) => this.#handleSkillChange(slug),
    'skill-icon': (slug) => this.#handleSkillChange(slug),
    'session-meta': (sessionId) => {
      const folder = join(getWorkspaceSessionsPath(this.#workspaceDir), sessionId);
      const header = readSessionHeader(join(folder, 'session.jsonl'));
      // A header that cannot be read does not mean that the session is gone, as its file may be
      // missing or incomplete for a moment. Only the absence of the whole folder is told as that.
      if (header) notify(this.#callbacks.onSessionMetadataChange, sessionId, header);
      else if (!existsSync(folder)) notify(this.#callbacks.onSessionGone, sessionId);
    },
    'statuses-config': () => this.#handleStatusConfigChange(),
    'statuses-icon': (file) => notify(this.#callbacks.onStatusIconChange, this.#workspaceId, file),
    'labels-config': () => notify(this.#callbacks.onLabelConfigChange, this.#workspaceId),
    views: () => notify(this.#callbacks.onViewsChange, this.#workspaceId),
    folders: (list) => notify(this.#callbacks.onFoldersChange, list),
  };

  /**
   * Reports the new config at once and again for each icon whose download yields a path, so
   * listeners need not wait for the network. With two missing icons that both arrive, there are
   * three reports.
   */
  #handleStatusConfigChange(): void {
    const report = () => notify(this.#callbacks.onStatusConfigChange, this.#workspaceId);
    for (const status of loadStatusConfig(this.#workspaceDir).statuses) {
      if (!statusNeedsIconDownload(this.#workspaceDir, status)) continue;
      void downloadStatusIcon(this.#workspaceDir, status.id, status.icon!).then((path) => path && report());
    }
    report();
  }

  #handleSourceConfigChange(slug: string): void {
    const root = this.#workspaceDir;
    // That it went is told when the folder's absence is seen.
    if (!existsSync(getSourcePath(root, slug))) return;
    const result = validateSource(root, slug);
    // An invalid config ends here, so listeners keep the source they were last given.
    if (!result.valid) return notify(this.#callbacks.onValidationError, `sources/${slug}/config.json`, result);
    const source = loadSource(root, slug);
    if (source && sourceNeedsIconDownload(root, slug, source.config)) {
      void downloadSourceIcon(root, slug, source.config.icon!).then(
        (path) => path && notify(this.#callbacks.onSourceChange, slug, loadSource(root, slug)),
      );
    }
    notify(this.#callbacks.onSourceChange, slug, source);
  }

  /**
   * Tells the guide first and then the source it belongs to. If no guide can be loaded, the source
   * is still told.
   */
  #handleSourceGuideChange(slug: string): void {
    const guide = loadSourceGuide(this.#workspaceDir, slug);
    if (guide) notify(this.#callbacks.onSourceGuideChange, slug, guide);
    this.#tellSource(slug);
  }

  #tellSource(slug: string): void {
    const source = loadSource(this.#workspaceDir, slug);
    // Null would tell listeners that the source is gone, which a changed icon or guide does not
    // show, so a source that cannot be loaded is passed over here.
    if (source) notify(this.#callbacks.onSourceChange, slug, source);
  }

  #handleSkillChange(slug: string): void {
    // A skill whose folder is gone is left to the handler of the skills folder, which tells it as
    // null; telling it here too would report it twice.
    if (!existsSync(join(getWorkspaceSkillsPath(this.#workspaceDir), slug))) return;
    // Used for both reports. The cache is dropped each time, so that the second one shows the
    // skill as it is after the icon has arrived.
    const load = () => {
      invalidateSkillsCache();
      return loadSkill(this.#workspaceDir, slug);
    };
    const skill = load();
    notify(this.#callbacks.onSkillChange, slug, skill);
    // A skill that is there but cannot be loaded has been told as null by now, and has no icon to
    // look for.
    if (!skill || !skillNeedsIconDownload(skill)) return;
    void downloadSkillIcon(skill.path, skill.metadata.icon!).then(
      (path) => path && notify(this.#callbacks.onSkillChange, slug, load()),
    );
  }
}

/**
 * The watcher is already running when it is returned. The caller has to stop it, or its watches
 * and its subscription to the application's files stay open.
 */
export function createConfigWatcher(workspaceIdOrPath: string, callbacks: ConfigWatcherCallbacks): ConfigWatcher {
  const watcher = new ConfigWatcher(workspaceIdOrPath, callbacks);
  watcher.start();
  return watcher;
}
