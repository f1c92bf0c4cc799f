/*
 * Supplies the answers that a window needs to start, most of them fixed or empty. Calls about
 * chats go to one MockServer, whose events come back to the window through the mock client's push.
 * The scene picks the variant: no sessions, a long chat, a failed load or a start without a
 * connection. Server and connection flag live in the closure, so each call of windowAnswers begins
 * anew.
 */
import type { Session } from '../../../shared/types.ts';
import { BUNDLED_THEMES } from '../../lib/theme/bundled-themes.ts';
import { loadStoredTheme } from '../../lib/theme/stored-theme.ts';
import { mockSources } from '../samples/composer.ts';
import { SAMPLE_LABELS } from '../samples/labels.ts';
import { longChat, sampleSessions } from '../samples/sessions.ts';
import { PLAYGROUND_WORKSPACE, SAMPLE_CONNECTION } from '../samples/workspace.ts';
import type { Answers, MockClient } from './mock-client.ts';
import { MockServer } from './mock-server.ts';
import { getPiProviderModels } from './provider-models.ts';

const PRESETS = [...BUNDLED_THEMES].map(([id, theme]) => ({ id, path: `/mock/themes/${id}.json`, theme }));
const STATUSES = ['backlog', 'todo', 'in-progress', 'needs-review', 'done', 'cancelled'];

/**
 * Unknown scenes, and the empty default, get the plain samples.
 */
function startingSessions(scene: string): Session[] {
  if (scene === 'empty') return [];
  const sessions = sampleSessions();
  // Only the first session becomes long; the check covers a sample list without any.
  if (scene === 'long' && sessions[0]) sessions[0].messages = longChat(1250);
  return sessions;
}

/** What a window asks when it starts, and chats that play whole turns. */
export function windowAnswers(mock: MockClient, scene: string): Answers {
  const server = new MockServer(startingSessions(scene), (event) => mock.push('onSessionEvent', event));
  // Read at each call, so the connection answers change as soon as setupLlmConnection has run.
  let isConnected = scene !== 'first-start';
  const done = async () => undefined;
  const noCommands = async () => ({ slashCommands: [], skills: [] });
  return {
    setDraft: async () => null,
    setColorTheme: done,
    getColorTheme: async () => loadStoredTheme()?.colorTheme ?? 'default',
    getAppTheme: async () => null,
    // An id that no bundled theme has gives null instead of a rejection.
    loadPresetTheme: async (id) => PRESETS.find((preset) => preset.id === id) ?? null,
    loadPresetThemes: async () => PRESETS,
    openUrl: done,
    openFile: done,
    generateThumbnail: async (base64) => base64,
    checkAttachment: async () => null,
    getSessions: async () => {
      // Thrown on every call, so trying again in this scene fails as well.
      if (scene === 'load-error') throw new Error('EACCES: permission denied, open sessions');
      return server.list();
    },
    getSessionMessages: async (id) => server.get(id),
    createSession: async (workspaceId) => server.create(workspaceId),
    deleteSession: async (id) => server.remove(id),
    sendMessage: async (id, text, _files, _stored, options) => {
      // The user_message event goes out during this call, before the window gets its reply. It
      // carries the window's own optimistic id, by which the two messages can be matched.
      server.send(id, text, options?.optimisticMessageId);
      return { accepted: true, messageId: 'm' };
    },
    cancelProcessing: async (id) => server.stop(id),
    sessionCommand: async (id, command) => server.command(id, command),
    // Pushed straight to the window, as the model is set by a call of its own and not by a session
    // command.
    setSessionModel: async (sessionId, _workspaceId, model) =>
      mock.push('onSessionEvent', { type: 'session_model_changed', sessionId, model }),
    getSessionSlashCommands: noCommands,
    getWorkspaceSlashCommands: noCommands,
    searchFiles: async () => [],
    getSessionPermissionModeState: async () => null,
    // Resolves the question the turn is waiting on; the result is false if it was answered before.
    respondToPermission: async (_id, requestId, isAllowed) => server.answer(requestId, isAllowed),
    searchSessionContent: async () => [],
    getAllDrafts: async () => ({}),
    listLabels: async () => SAMPLE_LABELS,
    getSources: async () => mockSources,
    getSourceProblems: async () => [],
    getSkills: async () => [],
    listFlows: async () => [],
    getActiveFlowRuns: async () => [],
    getLatestTaskRuns: async () => [],
    listColleagues: async () => [],
    getActiveAirNodes: async () => [],
    saveAllSessions: async () => true,
    getPendingPlanExecution: async () => null,
    listViews: async () => [],
    getFolders: async () => [],
    getProjects: async () => [],
    getWorkspaces: async () => [PLAYGROUND_WORKSPACE],
    getWindowWorkspace: async () => PLAYGROUND_WORKSPACE.id,
    isWorkspaceAway: async () => false,
    getWorkspaceSettings: async () => null,
    getDefaultThinkingLevel: async () => 'medium',
    // The place in STATUSES becomes the order, from 0 for 'backlog' to 5 for 'cancelled', and the
    // id doubles as the label.
    listStatuses: async () =>
      STATUSES.map((id, order) => ({ id, label: id, category: 'open', isFixed: false, isDefault: true, order })),
    getSendMessageKey: async () => 'enter',
    listLlmConnectionsWithStatus: async () => (isConnected ? [SAMPLE_CONNECTION] : []),
    getUsedLlmConnectionSlugs: async () => (isConnected ? [SAMPLE_CONNECTION.slug] : []),
    // The key 'wrong' shows the failure; anything else passes, also no key at all. Either result
    // takes 600 ms, during which the form is left waiting.
    testLlmConnectionSetup: async ({ apiKey }) => {
      await new Promise((resolve) => setTimeout(resolve, 600));
      return apiKey === 'wrong' ? { success: false, error: 'Invalid API key' } : { success: true };
    },
    isCursorInstalled: async () => ({ installed: true }),
    checkGitBash: async () => ({ found: true, path: null, platform: 'linux' }),
    getPiProviderModels,
    // Stores nothing of what was entered and pushes no event: the sample connection appears once
    // the window asks for the list again.
    setupLlmConnection: async () => {
      isConnected = true;
      return { success: true };
    },
  };
}
