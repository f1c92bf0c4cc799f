import { parsePermissionMode } from '@velto/shared/permissions/mode-types';
import { i18n } from '@velto/shared/i18n/instance';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { onlyVisible } from '@velto/shared/utils/escape-hidden';
import type { createStore } from 'jotai';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState } from '../../../shared/route-navigation.ts';
import type { ParsedRoute } from '../../../shared/route-parser.ts';
import { routes } from '../../../shared/routes.ts';
import { focusedSessionIdAtom, pushPanelAtom, updateFocusedPanelRouteAtom } from '../../atoms/panel-stack.ts';
import { sessionAtomFamily, sessionMetaMapAtom, updateSessionMetaAtom } from '../../atoms/sessions/sessions.ts';
import type { AppShellContextType } from '../../context/AppShellContext.tsx';
import type { NavigateOptions } from '../../context/NavigationContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { startDraftOf } from '../../lib/drafts/drafts.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { parseBadges } from '../../lib/sessions/message-badges.ts';
import { noteCreatedChat } from '../../lib/sessions/unused-chats.ts';
import { holdKeys } from '../chat-input/index.ts';
import {
  approveLinkedChat,
  confirmAllowAll,
  confirmCopying,
  confirmDeletion,
  confirmSourceDeletion,
} from './link-questions.tsx';

type Store = ReturnType<typeof createStore>;
type Params = ParsedRoute['params'];

type ShellOperations = Pick<
  AppShellContextType,
  | 'activeWorkspaceId'
  | 'isCompactMode'
  | 'onCreateSession'
  | 'onDeleteSession'
  | 'onInputChange'
  | 'getDraft'
  | 'onSendMessage'
  | 'openAddSource'
  | 'sendMessageKey'
>;

/** The new chat's screen must be there before its text comes. */
const INPUT_DELAY_MS = 100;

function toCreateOptions(params: Params): CreateSessionOptions {
  const permissionMode = parsePermissionMode(params.mode ?? '');
  const systemPromptPreset = (['default', 'mini'] as const).find((preset) => preset === params.systemPrompt);
  return {
    ...(permissionMode && { permissionMode }),
    ...(params.workdir && { workingDirectory: params.workdir }),
    ...(params.model && { model: params.model }),
    ...(systemPromptPreset && { systemPromptPreset }),
    ...(params.status && { sessionStatus: params.status }),
    ...(params.label && { labels: [params.label] }),
    ...(params.project && { projectId: params.project }),
  };
}

function filterFor({ status, label }: Params): SessionFilter {
  if (status) return { kind: 'state', stateId: status };
  return label ? { kind: 'label', labelId: label } : { kind: 'allSessions' };
}

export function createActionRouteHandler(store: Store, getShell: () => ShellOperations) {
  /** No way leads back to the start page once there is a chat, and so none to what was written there. */
  function focusWrittenStart(): boolean {
    const { getDraft, activeWorkspaceId } = getShell();
    const composer = document.querySelector('#root [data-main-composer]');
    if (!composer || composer.closest('#air') || !getDraft(startDraftOf(activeWorkspaceId))) return false;
    dispatchFocusInputEvent();
    return true;
  }

  /** A chat in which nothing has happened serves as the new one; a second would only litter the list. */
  function focusUnusedChat(): boolean {
    const id = store.get(focusedSessionIdAtom);
    if (!id) return focusWrittenStart();
    const session = id && store.get(sessionAtomFamily(id));
    const isUnused =
      session && !session.name && !session.isArchived && session.messages.length === 0 && !session.messageCount;
    if (!isUnused || getShell().getDraft(session.id)) return false;
    dispatchFocusInputEvent({ sessionId: session.id });
    return true;
  }

  function fillInput(sessionId: string, { input, send, badges }: Params): void {
    if (!input) return;
    setTimeout(() => {
      if (send === 'true') {
        void getShell().onSendMessage(sessionId, input, undefined, undefined, parseBadges(badges, input));
        return;
      }
      // The user may have begun to write.
      const text = [input, getShell().getDraft(sessionId)].filter(Boolean).join(' ');
      getShell().onInputChange(sessionId, text);
      window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId, text } }));
    }, INPUT_DELAY_MS);
  }

  async function approveOptions(params: Params, isFromLink = false): Promise<CreateSessionOptions | undefined> {
    const options = toCreateOptions(params);
    const textToSend = params.send === 'true' ? params.input : undefined;
    if (isFromLink) return approveLinkedChat(getShell().activeWorkspaceId, options, textToSend);
    const isApproved = options.permissionMode !== 'allow-all' || (await confirmAllowAll(i18n.t('link.newChat')));
    return isApproved ? options : undefined;
  }

  async function startSession(asked: Params, { newPanel, isFromLink }: NavigateOptions): Promise<void> {
    const params = isFromLink && asked.input ? { ...asked, input: onlyVisible(asked.input) } : asked;
    if (Object.keys(params).length === 0 && !newPanel && focusUnusedChat()) return;
    const options = await approveOptions(params, isFromLink);
    if (!options) return;
    const shell = getShell();
    const making = shell.onCreateSession(shell.activeWorkspaceId, options);
    const retry = (written: string) => {
      const input = [params.input, written].filter(Boolean).join(' ');
      return startSession({ ...params, input, send: 'false' }, { newPanel });
    };
    // In a narrow window the composer waits for a tap, and takes nothing over.
    const session = await (shell.isCompactMode ? making : holdKeys(shell.sendMessageKey, making, retry));
    if (!session) return;
    const { id: sessionId } = session;
    if (Object.keys(params).length === 0) noteCreatedChat(session);
    if (params.name) await desktopApi().sessionCommand(sessionId, { type: 'rename', name: params.name });
    const { sessionStatus, labels, projectId } = options;
    store.set(updateSessionMetaAtom, {
      sessionId,
      changes: { ...(sessionStatus && { sessionStatus }), ...(labels && { labels }), ...(projectId && { projectId }) },
    });
    const details = { type: 'session', sessionId } as const;
    if (newPanel) store.set(pushPanelAtom, { route: routes.view.allSessions(sessionId) });
    else {
      const route = buildRouteFromNavigationState({ navigator: 'sessions', filter: filterFor(params), details });
      store.set(updateFocusedPanelRouteAtom, route);
    }
    fillInput(sessionId, params);
  }

  const nameOf = (sessionId: string): string => store.get(sessionMetaMapAtom).get(sessionId)?.name || sessionId;

  /** Always asks: a chat that this window doesn't know may be a full one of another workspace. */
  async function deleteSession(sessionId: string): Promise<void> {
    if (await confirmDeletion(nameOf(sessionId))) await getShell().onDeleteSession(sessionId, true);
  }

  async function deleteSource(slug: string): Promise<void> {
    if (await confirmSourceDeletion(slug)) await desktopApi().deleteSource(getShell().activeWorkspaceId, slug);
  }

  async function copy(text: string | undefined, isFromLink = false): Promise<void> {
    if (text && (!isFromLink || (await confirmCopying(text)))) await navigator.clipboard.writeText(text);
  }

  async function signIn(sourceSlug: string): Promise<void> {
    const { success, error } = await desktopApi().performOAuth({ sourceSlug });
    if (!success) throw new Error(error);
  }

  async function setMode(sessionId: string, text: string): Promise<void> {
    const mode = parsePermissionMode(text);
    if (!mode) return console.warn('[Navigation] Invalid permission mode:', text);
    if (mode === 'allow-all' && !(await confirmAllowAll(nameOf(sessionId)))) return;
    await desktopApi().sessionCommand(sessionId, { type: 'setPermissionMode', mode });
  }

  const commandsWithId: Record<string, (id: string, params: Params) => unknown> = {
    'rename-session': (id, params) =>
      params.name ? desktopApi().sessionCommand(id, { type: 'rename', name: params.name }) : undefined,
    'delete-session': (id) => deleteSession(id),
    'delete-source': (id) => deleteSource(id),
    oauth: (id) => signIn(id),
    'flag-session': (id) => desktopApi().sessionCommand(id, { type: 'flag' }),
    'unflag-session': (id) => desktopApi().sessionCommand(id, { type: 'unflag' }),
    'set-mode': (id, params) => (params.mode ? setMode(id, params.mode) : undefined),
  };

  return async ({ name, id, params }: ParsedRoute, options: NavigateOptions = {}): Promise<void> => {
    if (name === 'new-session') return startSession(params, options);
    if (name === 'add-source') return getShell().openAddSource?.();
    if (name === 'copy') return copy(params.text, options.isFromLink);
    if (!Object.hasOwn(commandsWithId, name)) console.warn('[Navigation] Unknown action:', name);
    else if (id) await commandsWithId[name]?.(id, params);
    return undefined;
  };
}
