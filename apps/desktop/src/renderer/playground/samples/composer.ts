/*
 * Supplies sample data for the parts around a chat input: sources, attachments, recent folders,
 * follow-up notes, background tasks and requests for permission. Small factories fill in the
 * fields that samples have in common, and the lists call them with what differs. Lists are built
 * once at module load and shared, while the functions that build requests and tasks return a new
 * outer object on each call. Both request builders return the same structured input shape; only a
 * settings change carries entries in its list of changes.
 */
import type { FileAttachment } from '@velto/shared/config/types';
import type { LoadedSource } from '@velto/shared/sources/types';
import type { BackgroundTask } from '../../atoms/sessions/background-tasks.ts';
import type { FollowUpInputItem } from '../../components/chat-input/composer/composer-props.ts';
import type { StructuredInputState } from '../../components/chat-input/requests/structured-input.ts';
import { PLAYGROUND_WORKSPACE } from './workspace.ts';

/**
 * sampleChat in sessions.ts gives this id to its chat; it differs from the ids s1 to s7 of the
 * session list there.
 */
export const SAMPLE_SESSION_ID = 'playground-session';
export const PROJECT_FOLDER = '/Users/demo/projects/velto-agent';

/** A count that was typed into a control: at least one sample, at most all. */
export const firstOf = <Sample>(samples: readonly Sample[], count: number): Sample[] =>
  samples.slice(0, Math.max(1, count));

/**
 * The slug feeds both the id and the folder, so it must be unique among the sources: github-api
 * gives github-api-1 and /mock/sources/github-api. The given config is spread last, but its type
 * leaves out id and slug, so a typed caller can't replace them.
 */
const source = (
  slug: string,
  config: Pick<LoadedSource['config'], 'name' | 'provider' | 'type' | 'api' | 'local' | 'tagline'>,
): LoadedSource => ({
  config: { id: `${slug}-1`, slug, enabled: true, createdAt: Date.now(), updatedAt: Date.now(), ...config },
  guide: null,
  folderPath: `/mock/sources/${slug}`,
  workspaceRootPath: PLAYGROUND_WORKSPACE.rootPath,
  workspaceId: PLAYGROUND_WORKSPACE.id,
});

export const mockSources = [
  source('github-api', {
    name: 'GitHub API',
    provider: 'github',
    type: 'api',
    api: { baseUrl: 'https://api.github.com', authType: 'bearer' },
    tagline: 'Access repositories, issues, and pull requests',
  }),
  source('linear-api', {
    name: 'Linear',
    provider: 'linear',
    type: 'api',
    api: { baseUrl: 'https://api.linear.app', authType: 'bearer' },
    tagline: 'Issue tracking and project management',
  }),
  source('local-files', {
    name: 'Local Files',
    provider: 'filesystem',
    type: 'local',
    local: { path: '/Users/demo/projects' },
  }),
];

const ONE_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/**
 * Holds only what the attachments have in common; the content is added by the list below, as
 * base64 for the image and as text for the others. The size is a stated number and isn't measured
 * from that content.
 */
const file = (name: string, type: FileAttachment['type'], mimeType: string, size: number) => ({
  name,
  type,
  mimeType,
  size,
  path: `/Users/demo/${name}`,
});

export const SAMPLE_ATTACHMENTS: FileAttachment[] = [
  { ...file('screenshot.png', 'image', 'image/png', 245_000), base64: ONE_PIXEL, thumbnailBase64: ONE_PIXEL },
  { ...file('design.pdf', 'pdf', 'application/pdf', 1_024_000), text: '%PDF-1.4\n% A sample\n' },
  { ...file('App.tsx', 'text', 'text/typescript', 52), text: 'export function App() {\n  return <h1>Hello</h1>;\n}' },
];

/**
 * Each path is appended to PROJECT_FOLDER as it stands, so a folder has to bring its own leading
 * slash: /apps/cli becomes /Users/demo/projects/velto-agent/apps/cli.
 */
const FOLDERS = [
  '',
  '/apps/desktop',
  '/apps/viewer',
  '/apps/cli',
  '/packages/shared',
  '/packages/server-core',
  '/packages/pi-agent-server',
  '/packages/ui',
  '/scripts',
];
/**
 * The keys are also the scenario type, so a new entry here widens RecentDirScenario by itself. The
 * many entry is FOLDERS itself, and stays untouched because the lookup maps into a new array.
 */
const RECENT_DIRS = { none: [], few: ['', '/apps/desktop', '/packages/shared'], many: FOLDERS };

export type RecentDirScenario = keyof typeof RECENT_DIRS;
export const getRecentDirsForScenario = (scenario: RecentDirScenario): string[] =>
  RECENT_DIRS[scenario].map((folder) => PROJECT_FOLDER + folder);

/**
 * The index numbers the note and the message number picks the answer it hangs on, so notes 1 and 2
 * can both belong to assistant-msg-1. Without a fourth argument the selected text is the note's
 * own label, as in the last sample.
 */
const followUp = (index: number, message: number, noteLabel: string, selectedText = noteLabel): FollowUpInputItem => ({
  id: `fu-${index}`,
  messageId: `assistant-msg-${message}`,
  annotationId: `annotation-${index}`,
  color: 'info',
  index,
  noteLabel,
  selectedText,
});

export const SAMPLE_FOLLOW_UPS = [
  followUp(1, 1, 'Prevent stale token from discarding draft input.', 'Include OAuth refresh edge cases'),
  followUp(2, 1, 'Check compact mode and quick mode switching.', 'Validate animation with permission mode transitions'),
  followUp(
    3,
    2,
    'Review spacing and overflow for label/source badge density.',
    'Review label + source badge density on narrow widths',
  ),
  followUp(4, 3, 'Add chip click affordance for jumping back to annotation'),
];

/**
 * The id is made of type and status, such as agent-running, so a list can hold one task for each
 * such pair before ids repeat. The start time is taken at the call, which is why the elapsed
 * seconds begin at 0.
 */
export const backgroundTask = (
  type: BackgroundTask['type'],
  status: BackgroundTask['status'],
  intent?: string,
): BackgroundTask => ({
  id: `${type}-${status}`,
  toolUseId: `${type}-${status}`,
  startTime: Date.now(),
  elapsedSeconds: 0,
  type,
  status,
  intent,
});

export const sampleBackgroundTasks = [
  backgroundTask('agent', 'running', 'Search for API routes'),
  backgroundTask('shell', 'running', 'Watch the build'),
];

/**
 * Fourteen commands joined by thirteen breaks. The backslash before each line break keeps it one
 * shell command, and && runs a copy only if the one before it succeeded.
 */
export const LONG_COMMAND = Array.from(
  { length: 14 },
  (_, index) => `rsync -a --delete ./packages/part-${index}/dist/ deploy@staging.example.com:/srv/app/part-${index}/`,
).join(' && \\\n');

export const PERMISSION_REQUEST = {
  requestId: 'mock-permission-1',
  toolName: 'Bash',
  type: 'bash',
  description: 'Run a command in the project.',
  command: 'npm test',
  coverage: { program: 'npm' },
} as const;

/**
 * Defaults apply to undefined only. A control that passes an empty string therefore gets an empty
 * field, not the sample's value.
 */
export interface PermissionRequestPlaygroundProps {
  toolName?: string;
  description?: string;
  command?: string;
}

/** What a control leaves out keeps the sample's value. */
export const toPermissionRequest = ({
  toolName = PERMISSION_REQUEST.toolName,
  description = PERMISSION_REQUEST.description,
  command = PERMISSION_REQUEST.command,
}: PermissionRequestPlaygroundProps) => ({ ...PERMISSION_REQUEST, toolName, description, command });

/**
 * Called without a command, this passes undefined on, and toPermissionRequest then falls back to
 * npm test.
 */
export const mockPermissionRequest = (command?: string): StructuredInputState => ({
  type: 'permission',
  changes: [],
  data: toPermissionRequest({ command }),
});

export const mockSettingsChange = (): StructuredInputState => {
  // For a settings change the command field holds the path of the changed file, so one value
  // serves as both filePath and command. What was run goes into reason instead.
  const [command, original, modified] = ['/Users/demo/.npmrc', 'fund=false\n', 'fund=false\nscript-shell=./run.sh\n'];
  // This object is declared apart from the typed return value, so without as const toolType would
  // widen to string and no longer fit a literal type.
  const change = { id: '1', filePath: command, toolType: 'Edit' as const, original, modified };
  const description =
    'A command that ran without a question has changed this file, by which programs start or agents are told what to do. Keep the change?';
  const request = { requestId: 'mock-change-1', toolName: 'Bash', type: 'settings_change' as const, coverage: null };
  return {
    type: 'permission',
    changes: [change],
    data: { ...request, command, description, reason: 'npm install && npm test' },
  };
};

/** For a preview that only wants to know that a request was answered. */
export const createNoOpHandler =
  (onAction?: () => void) =>
  (_response: unknown): void =>
    onAction?.();

export const ADMIN_APPROVAL = {
  appName: 'Docker Desktop',
  reason: 'Homebrew needs admin access to complete post-install steps.',
  impact: 'May install files in /Applications and system-managed directories.',
  command: 'brew install --cask docker',
  requiresSystemPrompt: true,
  rememberForMinutes: 10,
};
