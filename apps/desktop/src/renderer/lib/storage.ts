/** Keys of the browser's own store, where a window keeps view state that belongs to this machine only. */
export const KEYS = {
  sidebarVisible: 'sidebar-visible',
  sidebarWidth: 'sidebar-width',
  sidebarCollapsed: 'sidebar-collapsed',
  sessionListWidth: 'session-list-width',
  sidebarMode: 'sidebar-mode',
  listFilter: 'list-filter',
  labelFilter: 'label-filter',
  viewFilters: 'view-filters',
  expandedFolders: 'expanded-folders',
  collapsedSidebarItems: 'collapsed-sidebar-items',
  chatGroupingMode: 'chat-grouping-mode',
  collapsedSessionGroups: 'collapsed-session-groups',
  focusModeEnabled: 'focus-mode-enabled',
  experienceLevel: 'experience-level',
  sessionFilesExpandedFolders: 'session-files-expanded',
  theme: 'theme',
  themeLook: 'theme-look',
  panelLayout: 'panel-layout',
  tabs: 'tabs',
  recentWorkingDirs: 'recent-working-dirs',
  turnCardExpansion: 'turncard-expansion',
  lastSelectedSessionId: 'last-selected-session-id',
  lastSettingsSubpage: 'last-settings-subpage',
  showConnectionIcons: 'show-connection-icons',
  projectColorTreatment: 'project-color-treatment',
  whatsNewLastSeenVersion: 'whats-new-last-seen-version',
  workspaceUrl: 'workspace-url',
  seenWarnings: 'seen-warnings',
  airViewport: 'air-viewport',
  airPinned: 'air-pinned',
  airZoom: 'air-zoom',
  airAssistantOpen: 'air-assistant-open',
  airPalette: 'air-palette',
  airArtefactDevice: 'air-artefact-device',
  airLastCanvas: 'air-last-canvas',
  airNavOpen: 'air-nav-open',
  firstField: 'first-field',
  /** Not by its name one of those before it. */
  firstLook: 'first-look',
  chosenFiles: 'chosen-files',
  draggedPath: 'dragged-path',
  airFinderSize: 'air-finder-size',
  unsavedForm: 'unsaved-form',
} as const;

export type StorageKey = (typeof KEYS)[keyof typeof KEYS];

const PREFIX = 'velto-';

export const getKeyString = (key: StorageKey, suffix?: string): string =>
  suffix ? `${PREFIX}${key}:${suffix}` : `${PREFIX}${key}`;

/** The fallback stands in for an entry that is absent, unreadable or no JSON. */
export function get<T>(key: StorageKey, fallback: T, suffix?: string): T {
  try {
    const text = localStorage.getItem(getKeyString(key, suffix));
    return text === null ? fallback : (JSON.parse(text) as T);
  } catch {
    return fallback;
  }
}

/** Never throws: a full or disabled store costs the user a remembered width, not the screen. */
export function set(key: StorageKey, value: unknown, suffix?: string): void {
  try {
    localStorage.setItem(getKeyString(key, suffix), JSON.stringify(value));
  } catch (error) {
    console.warn(`Could not store "${key}":`, error);
  }
}

export const remove = (key: StorageKey, suffix?: string): void => localStorage.removeItem(getKeyString(key, suffix));

/** Undefined for an entry of another key. */
export function suffixOf(key: StorageKey, entry: string): string | undefined {
  const start = `${getKeyString(key)}:`;
  return entry.startsWith(start) ? entry.slice(start.length) : undefined;
}

export const listSuffixes = (key: StorageKey): string[] =>
  Object.keys(localStorage).flatMap((entry) => suffixOf(key, entry) ?? []);

/** Before one more entry of a kind whose suffixes have no end. */
export function keepFew(key: StorageKey, most: number): void {
  const known = Object.keys(localStorage).filter((name) => name.startsWith(getKeyString(key)));
  if (known.length >= most) for (const name of known) localStorage.removeItem(name);
}

/** The store is small, and once it is full no setting is remembered. */
export function forgetSession(sessionId: string): void {
  try {
    remove(KEYS.sessionFilesExpandedFolders, sessionId);
  } catch {
    // A disabled store holds nothing.
  }
}

/** Tells an entry that was never saved from a saved empty value. */
export const getRaw = (key: StorageKey, suffix?: string): string | null =>
  localStorage.getItem(getKeyString(key, suffix));

export const setRaw = (key: StorageKey, text: string, suffix?: string): void =>
  localStorage.setItem(getKeyString(key, suffix), text);
