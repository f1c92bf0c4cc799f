import type { SessionHeader } from '../../sessions/types.ts';
import type { LoadedSkill } from '../../skills/types.ts';
import type { LoadedSource, SourceGuide } from '../../sources/types.ts';
import type { LlmConnection } from '../llm/llm-connections.ts';
import type { PresetTheme, ThemeOverrides } from '../themes/theme.ts';
import type { StoredConfig, UserPreferences } from '../types.ts';
import type { ValidationResult } from '../validation-result.ts';

/** What changes in the files that configure the whole application. */
export interface AppFileCallbacks {
  onConfigChange?: (config: StoredConfig) => void;
  onLlmConnectionsChange?: (connections: LlmConnection[]) => void;
  onPreferencesChange?: (preferences: UserPreferences) => void;
  /** Null when there is no `theme.json` any more. */
  onAppThemeChange?: (theme: ThemeOverrides | null) => void;
  onPresetThemeChange?: (themeId: string, theme: PresetTheme | null) => void;
  onPresetThemesListChange?: (themes: PresetTheme[]) => void;
  onDefaultPermissionsChange?: () => void;
  /** The file stays as it is, and nothing else is reported for that change. */
  onValidationError?: (file: string, result: ValidationResult) => void;
  onError?: (file: string, error: Error) => void;
}

/** Null stands for a source or skill that is gone. A callback may be asynchronous; nobody waits for it. */
export interface ConfigWatcherCallbacks extends AppFileCallbacks {
  onWorkspacePermissionsChange?: (workspaceId: string) => void;
  onSourcePermissionsChange?: (sourceSlug: string) => void;
  onAutomationsConfigChange?: (workspaceId: string) => void;
  onFlowsChange?: (workspaceId: string) => void;
  onColleaguesChange?: (workspaceId: string) => void;
  onProjectsChange?: (workspaceId: string) => void;
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  onSourceGuideChange?: (slug: string, guide: SourceGuide) => void;
  onSkillChange?: (slug: string, skill: LoadedSkill | null) => void;
  onSkillsListChange?: (skills: LoadedSkill[]) => void;
  onStatusConfigChange?: (workspaceId: string) => void;
  onStatusIconChange?: (workspaceId: string, iconFile: string) => void;
  onLabelConfigChange?: (workspaceId: string) => void;
  onViewsChange?: (workspaceId: string) => void;
  /** Of chats, "folders"; of others, as in "project-folders". */
  onFoldersChange?: (list: string) => void;
  onSessionMetadataChange?: (sessionId: string, header: SessionHeader) => void;
  onSessionGone?: (sessionId: string) => void;
}
