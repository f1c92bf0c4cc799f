import type { ContentBadge } from '@velto/core/index';
import { parsePermissionMode } from '@velto/shared/permissions/mode-types';
import { i18n } from '@velto/shared/i18n/instance';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import type { createStore } from 'jotai';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState } from '../../../shared/route-navigation.ts';
import type { ParsedRoute } from '../../../shared/route-parser.ts';
import { routes } from '../../../shared/routes.ts';
import { focusedSessionIdAtom, pushPanelAtom, updateFocusedPanelRouteAtom } from '../../atoms/panel-stack.ts';
import { sessionAtomFamily, updateSessionMetaAtom } from '../../atoms/sessions.ts';
import type { AppShellContextType } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { dispatchFocusInputEvent } from '../../lib/focus-input.ts';
import { noteCreatedChat } from '../../lib/sessions/unused-chats.ts';
import { confirm } from '../ui/confirm-dialog.tsx';

type Store = ReturnType<typeof createStore>;
type Params = ParsedRoute['params'];

interface ActionRouteOptions {
  newPanel?: boolean;
}

type ShellOperations = Pick<
  AppShellContextType,
  'activeWorkspaceId' | 'onCreateSession' | 'onDeleteSession' | 'onInputChange' | 'onSendMessage' | 'getDraft'
>;

/** The new chat's screen must be there before its text comes. */
const INPUT_DELAY_MS = 100;

/** Deep links of other programs come here too: only the user lets an agent act without asking. */
const confirmAllowAll = (): Promise<boolean> =>
  confirm({
    title: i18n.t('dialog.allowAllConfirmation'),
    description: i18n.t('mode.executeFullDesc'),
    confirmLabel: i18n.t('mode.execute'),
    destructive: true,
  });

function toCreateOptions(params: Params): CreateSessionOptions {
  const permissionMode = parsePermissionMode(params.mode ?? '');
  return {
    ...(permissionMode && { permissionMode }),
    ...(params.workdir && { workingDirectory: params.workdir }),
    ...(params.model && { model: params.model }),
    ...(params.status && { sessionStatus: params.status }),
    ...(params.label && { labels: [params.label] }),
    ...(params.project && { projectId: params.project }),
  };
}

function parseBadges(text: string | undefined): ContentBadge[] | undefined {
  if (!text) return undefined;
  try {
    const badges: unknown = JSON.parse(text);
    return Array.isArray(badges) ? (badges as ContentBadge[]) : undefined;
  } catch (error) {
    console.warn('[Navigation] Failed to parse badges param:', error);
    return undefined;
  }
}

function filterFor({ status, label }: Params): SessionFilter {
  if (status) return { kind: 'state', stateId: status };
  return label ? { kind: 'label', labelId: label } : { kind: 'allSessions' };
}

export function createActionRouteHandler(store: Store, getShell: () => ShellOperations) {
  /** A chat in which nothing has happened serves as the new one; a second would only litter the list. */
  function focusUnusedChat(): boolean {
    const id = store.get(focusedSessionIdAtom);
    const session = id && store.get(sessionAtomFamily(id));
    const isUnused =
      session && !session.name && !session.isArchived && session.messages.length === 0 && !session.messageCount;
    if (!isUnused || getShell().getDraft(session.id)) return false;
    dispatchFocusInputEvent({ sessionId: session.id });
    return true;
  }

  function fillInput(sessionId: string, { input, send, badges }: Params): void {
    if (input === undefined) return;
    setTimeout(() => {
      if (send === 'true') {
        const parsed = parseBadges(badges);
        void desktopApi().sendMessage(sessionId, input, undefined, undefined, parsed && { badges: parsed });
        return;
      }
      getShell().onInputChange(sessionId, input);
      window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId, text: input } }));
    }, INPUT_DELAY_MS);
  }

  async function startSession(params: Params, { newPanel }: ActionRouteOptions): Promise<void> {
    if (Object.keys(params).length === 0 && !newPanel && focusUnusedChat()) return;
    const options = toCreateOptions(params);
    if (options.permissionMode === 'allow-all' && !(await confirmAllowAll())) return;
    const shell = getShell();
    const session = await shell.onCreateSession(shell.activeWorkspaceId, options);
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

  async function setMode(sessionId: string, text: string): Promise<void> {
    const mode = parsePermissionMode(text);
    if (!mode) return console.warn('[Navigation] Invalid permission mode:', text);
    if (mode === 'allow-all' && !(await confirmAllowAll())) return;
    await desktopApi().sessionCommand(sessionId, { type: 'setPermissionMode', mode });
  }

  return async ({ name, id, params }: ParsedRoute, options: ActionRouteOptions = {}): Promise<void> => {
    if (name === 'new-session') return startSession(params, options);
    if (name === 'copy') return params.text ? navigator.clipboard.writeText(params.text) : undefined;
    const command =
      id &&
      {
        'rename-session': () =>
          params.name ? desktopApi().sessionCommand(id, { type: 'rename', name: params.name }) : undefined,
        'delete-session': () => getShell().onDeleteSession(id),
        'flag-session': () => desktopApi().sessionCommand(id, { type: 'flag' }),
        'unflag-session': () => desktopApi().sessionCommand(id, { type: 'unflag' }),
        'set-mode': () => (params.mode ? setMode(id, params.mode) : undefined),
      }[name];
    if (command) await command();
    else console.warn('[Navigation] Unknown action:', name);
    return undefined;
  };
}
