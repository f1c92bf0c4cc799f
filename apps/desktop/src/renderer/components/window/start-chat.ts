/*
 * Turns the parameters of a route into a chat on screen. A request with at most a project first
 * tries to focus a chat or a start page that is still unused; any other goes through approval,
 * creation, renaming, the browser pane, the list entry and the route, in that order, and its text
 * follows after a short delay. The shell is fetched through getShell at each use, since questions
 * and timers leave time for it to change. A refused question or a creation that yields no session
 * ends the start without a change of route.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { parsePermissionMode } from '@velto/shared/permissions/mode-types';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { onlyVisible } from '@velto/shared/utils/escape-hidden';
import type { createStore } from 'jotai';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState } from '../../../shared/route-navigation.ts';
import type { ParsedRoute } from '../../../shared/route-parser.ts';
import { routes } from '../../../shared/routes.ts';
import { focusedSessionIdAtom, pushPanelAtom, updateFocusedPanelRouteAtom } from '../../atoms/panel-stack.ts';
import { sessionAtomFamily, updateSessionMetaAtom } from '../../atoms/sessions/sessions.ts';
import { scopedProjectIdAtom } from '../../atoms/shell.ts';
import type { AppShellContextType } from '../../context/AppShellContext.tsx';
import type { NavigateOptions } from '../../context/NavigationContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { startDraftOf } from '../../lib/drafts/drafts.ts';
import { showDraft } from '../../lib/drafts/show-draft.ts';
import { isWriting } from '../../lib/focus/aim.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { parseBadges } from '../../lib/sessions/message-badges.ts';
import { holdKeys, noteLinkedText } from '../chat-input/index.ts';
import { approveLinkedChat, confirmAllowAll } from './link-questions.tsx';

type Params = ParsedRoute['params'];

export type ChatStartShell = Pick<
  AppShellContextType,
  | 'activeWorkspaceId'
  | 'isCompactMode'
  | 'onCreateSession'
  | 'onInputChange'
  | 'hasDraft'
  | 'getDraft'
  | 'onSendMessage'
  | 'sendMessageKey'
>;

/** The new chat's screen must be there before its text comes. */
const INPUT_DELAY_MS = 100;

function toCreateOptions(params: Params): CreateSessionOptions {
  const permissionMode = parsePermissionMode(params.mode ?? '');
  // Another preset name finds no match and is dropped, so the chat gets no preset from the route.
  const systemPromptPreset = (['default', 'mini'] as const).find((preset) => preset === params.systemPrompt);
  // A key is there only if its value is truthy: an empty status leaves sessionStatus out
  // altogether, where an undefined value would still be a key.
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

/**
 * The status wins when both are given: the chat carries status and label, but the list beside it
 * is filtered by the status alone.
 */
function filterFor({ status, label }: Params): SessionFilter {
  if (status) return { kind: 'state', stateId: status };
  return label ? { kind: 'label', labelId: label } : { kind: 'allSessions' };
}

/** Starts a chat as a route describes it. One that asks for nothing special may lead to a chat that is still unused. */
export function createChatStarter(store: ReturnType<typeof createStore>, getShell: () => ChatStartShell) {
  /** No way leads back to the start page once there is a chat, and so none to what was written there. */
  function focusWrittenStart(): boolean {
    const { hasDraft, activeWorkspaceId } = getShell();
    const composer = document.querySelector('#root [data-main-composer]');
    // False sends the caller on to make a chat. The start page counts only if its composer is on
    // screen, outside #air, and holds a draft for the active workspace.
    if (!composer || composer.closest('#air') || !hasDraft(startDraftOf(activeWorkspaceId))) return false;
    dispatchFocusInputEvent();
    return true;
  }

  /** A chat in which nothing has happened serves as the new one; a second would only litter the list. */
  function focusUnusedChat(projectId?: string): boolean {
    const id = store.get(focusedSessionIdAtom);
    // With no chat focused, a request without a project accepts the start page in whatever project
    // scope it has; one with a project needs that same scope.
    if (!id) return (!projectId || projectId === store.get(scopedProjectIdAtom)) && focusWrittenStart();
    const session = store.get(sessionAtomFamily(id));
    // Both counts must be empty, so a chat with a messageCount of 3 is used even if its messages
    // array holds nothing.
    const isUnused =
      session && !session.name && !session.isArchived && session.messages.length === 0 && !session.messageCount;
    // Stricter than on the start page: a request without a project takes only a chat without one.
    // A draft counts as use, since its text would otherwise turn up in the supposedly new chat.
    if (!isUnused || session.projectId !== projectId || getShell().hasDraft(session.id)) return false;
    dispatchFocusInputEvent({ sessionId: session.id });
    return true;
  }

  function fillInput(sessionId: string, { input, send, badges }: Params): void {
    if (!input) return;
    setTimeout(() => {
      if (send === 'true') {
        // The text goes out directly, and a draft that the user has begun stays as it is.
        void getShell().onSendMessage(sessionId, input, undefined, undefined, parseBadges(badges, input));
        return;
      }
      // The user may have begun to write.
      const text = [input, getShell().getDraft(sessionId)].filter(Boolean).join(' ');
      // The route's text comes first: "Plan a trip" and a draft "to Rome" become "Plan a trip to
      // Rome". An empty draft is filtered out and leaves no space at the end.
      getShell().onInputChange(sessionId, text);
      showDraft(sessionId, text);
    }, INPUT_DELAY_MS);
  }

  // Undefined means that the user declined. A link is handed to approveLinkedChat whatever it asks
  // for; a start from within the application is questioned only for the mode "allow-all".
  async function approveOptions(params: Params, isFromLink = false): Promise<CreateSessionOptions | undefined> {
    const options = toCreateOptions(params);
    if (isFromLink) return approveLinkedChat(getShell().activeWorkspaceId, options, params);
    const isApproved = options.permissionMode !== 'allow-all' || (await confirmAllowAll(i18n.t('link.newChat')));
    return isApproved ? options : undefined;
  }

  async function startSession(asked: Params, { newPanel, isFromLink }: NavigateOptions): Promise<void> {
    // Done before anything else reads the input, so that the approval, a sent message and the
    // draft all get the same text.
    const params = isFromLink && asked.input ? { ...asked, input: onlyVisible(asked.input) } : asked;
    // No parameters at all count as plain too, since every holds for an empty list. The key alone
    // decides: an input key makes the request special even if its text is empty.
    const isPlain = Object.keys(params).every((name) => name === 'project');
    if (isPlain && !newPanel && focusUnusedChat(params.project)) return;
    // In the other cases a question shows it.
    const isUnread = isFromLink && params.input && params.send !== 'true' && !isWriting();
    const options = await approveOptions(params, isFromLink);
    if (!options) return;
    // Fetched after the question, which may have stood open for long, so the chat is made in the
    // workspace that is active now.
    const shell = getShell();
    const making = shell.onCreateSession(shell.activeWorkspaceId, { ...options, goesUnused: isPlain });
    // Starts over with what was typed meanwhile behind the route's text. With send at "false" the
    // whole lands in the composer and is not sent; without isFromLink the link's approval is not
    // asked for again, though "allow-all" still is.
    const retry = (written: string) => {
      const input = [params.input, written].filter(Boolean).join(' ');
      return startSession({ ...params, input, send: 'false' }, { newPanel });
    };
    // In a narrow window the composer waits for a tap, and takes nothing over.
    const session = await (shell.isCompactMode ? making : holdKeys(shell.sendMessageKey, making, retry));
    if (!session) return;
    const { id: sessionId } = session;
    if (isUnread) noteLinkedText(sessionId);
    if (params.name) await desktopApi().sessionCommand(sessionId, { type: 'rename', name: params.name });
    // Without it, since it may be closed by now, the agent opens one of its own.
    const claim = params.browser && { id: params.browser, bindToSessionId: sessionId };
    // A pane that can't be made is reported, and the chat opens all the same.
    if (claim) await desktopApi().browserPane.create(claim).catch(reportError);
    const { sessionStatus, labels, projectId } = options;
    // Comes before the route, whose filter may be this very status or label. Only values that were
    // asked for are written, so the others keep what the session came with.
    store.set(updateSessionMetaAtom, {
      sessionId,
      changes: { ...(sessionStatus && { sessionStatus }), ...(labels && { labels }), ...(projectId && { projectId }) },
    });
    const details = { type: 'session', sessionId } as const;
    // A new panel lists all sessions whatever the status or label; only the focused panel takes
    // over the filter.
    if (newPanel) store.set(pushPanelAtom, { route: routes.view.allSessions(sessionId) });
    else {
      const route = buildRouteFromNavigationState({ navigator: 'sessions', filter: filterFor(params), details });
      store.set(updateFocusedPanelRouteAtom, route);
    }
    // Last, so that the delay counts from the moment the route is set.
    fillInput(sessionId, params);
  }

  return startSession;
}
